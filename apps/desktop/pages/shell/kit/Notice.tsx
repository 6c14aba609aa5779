import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';

const ICONS = { neutral: Info, success: CircleCheck, warning: TriangleAlert, danger: CircleAlert };

interface NoticeProps {
  tone?: keyof typeof ICONS;
  title?: string;
  /** On a tinted ground of its own, where it stands between cards. */
  boxed?: boolean;
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** An error, a warning or an outcome at the place where it happened: it wraps, can be copied and is announced. */
export function Notice({ tone = 'neutral', title, boxed, action, className, children }: NoticeProps) {
  const Icon = ICONS[tone];
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={classNames('kit-notice', boxed && 'kit-notice--boxed', className)}
      data-tone={tone}
    >
      <Icon />
      <div className="kit-notice__text selectable">
        {title && <strong>{title}</strong>}
        {children}
      </div>
      {action}
    </div>
  );
}
