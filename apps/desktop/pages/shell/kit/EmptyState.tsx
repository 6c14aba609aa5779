import type { LucideIcon } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { classNames } from './classNames.ts';

interface EmptyStateProps {
  icon: LucideIcon;
  title?: string;
  /** The line that says why there is nothing. */
  children?: ReactNode;
  action?: ReactNode;
  className?: string;
  ref?: Ref<HTMLDivElement>;
}

/** Fills the place of a list or a panel that has nothing to show. */
export function EmptyState({ icon: Icon, title, children, action, className, ref }: EmptyStateProps) {
  return (
    <div ref={ref} className={classNames('kit-empty', className)}>
      <span className="kit-empty__tile">
        <Icon />
      </span>
      {title && <p className="kit-empty__title">{title}</p>}
      {children && <div className="kit-empty__text">{children}</div>}
      {action && <div className="kit-empty__action">{action}</div>}
    </div>
  );
}
