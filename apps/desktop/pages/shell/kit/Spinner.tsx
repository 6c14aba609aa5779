import { LoaderCircle } from 'lucide-react';

/** Needs a `label` only where no text beside it says what is happening. */
export function Spinner({ label }: { label?: string }) {
  return <LoaderCircle className="kit-spinner" {...(label && { role: 'img', 'aria-label': label })} />;
}
