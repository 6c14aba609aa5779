import type { ReactNode } from 'react';

/** A small heading with a rule after it, over a group of rows. */
export function Divider({ children, actions }: { children: ReactNode; actions?: ReactNode }) {
  return (
    <div className="kit-divider">
      <span className="caps-label truncate">{children}</span>
      <span className="kit-divider__rule" />
      {actions && <div className="kit-actions">{actions}</div>}
    </div>
  );
}
