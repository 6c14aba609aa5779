import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import { InfoTooltip } from './InfoTooltip.tsx';

interface SectionProps {
  title: ReactNode;
  help?: ReactNode;
  description?: ReactNode;
  /** Buttons at the right end of the title's line. */
  actions?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A title and, evenly spaced under it, its cards. */
export function Section({ title, help, description, actions, className, children }: SectionProps) {
  return (
    <section className={classNames('kit-section', className)}>
      <div className="kit-section__header">
        <h2>{title}</h2>
        {help && <InfoTooltip content={help} position="right" />}
        {actions && <div className="kit-actions">{actions}</div>}
      </div>
      {description && <p className="kit-section__description">{description}</p>}
      {children}
    </section>
  );
}
