import { LoaderCircle } from 'lucide-react';
import { showLife } from './showLife.ts';

/** Needs a `label` only where no text beside it says what is happening. */
export function Spinner({ label }: { label?: string }) {
  return (
    <LoaderCircle
      ref={showLife}
      className="kit-spinner"
      {...(label && { role: 'img', 'aria-label': label })}
    />
  );
}
