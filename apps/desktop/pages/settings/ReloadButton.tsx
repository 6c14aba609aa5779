import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { showFailureOf } from './showFailureOf.ts';

interface ReloadButtonProps {
  label: string;
  reload(): Promise<unknown>;
}

/** Reads a list anew. It turns until the host has answered, which takes a server's start or a disk's time. */
export function ReloadButton({ label, reload }: ReloadButtonProps) {
  const [isReloading, setReloading] = useState(false);
  const press = async () => {
    setReloading(true);
    await showFailureOf(reload());
    setReloading(false);
  };
  return <IconButton icon={RefreshCw} label={label} loading={isReloading} onClick={press} />;
}
