/*
 * A button fetches its text only when pressed, writes it to the clipboard and swaps its icon for a
 * short while.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { succeeds } from './chatLog.ts';

const COPY_FEEDBACK_MS = 1200;

/** Copies what `read` answers, unless that is empty, and shows for a moment that it did. */
export function CopyButton({ label, read }: { label: string; read(): string | Promise<string> }) {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    // Zero means that no feedback is showing. A second copy sets a new time, which clears the old
    // timer: copies at 0 and 1000 ms keep the check mark until 2200 ms.
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPY_FEEDBACK_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);

  const copy = async () => {
    const text = await read();
    if (!text) return;
    // If this write fails, the line after it is not reached and no check mark appears.
    await navigator.clipboard.writeText(text);
    setCopiedAt(Date.now());
  };
  return (
    <IconButton
      icon={copiedAt ? Check : Copy}
      size="xs"
      label={label}
      onClick={() => succeeds('Failed to copy:', copy)}
    />
  );
}
