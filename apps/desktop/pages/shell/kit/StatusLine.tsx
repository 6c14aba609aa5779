import { CircleAlert } from 'lucide-react';

/** A panel's line for what has just happened. It keeps its height while empty, and an error comes before any text. */
export function StatusLine({ error, text }: { error: string | null; text: string | null }) {
  return (
    <div role="status" className="kit-status-line" data-tone={error ? 'danger' : undefined}>
      {error && <CircleAlert />}
      <span className="selectable truncate" title={error || text || undefined}>
        {error || text}
      </span>
    </div>
  );
}
