import { ArrowLeft, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import { IconButton } from './IconButton.tsx';

interface NavLayoutProps {
  /** Names the navigation for a screen reader. */
  label: string;
  backLabel: string;
  onBack(): void;
  /** `NavItem`s and `Divider`s. */
  nav: ReactNode;
  children: ReactNode;
}

/** The frame of a management view. Below 760 px the navigation keeps its icons only. */
export function NavLayout({ label, backLabel, onBack, nav, children }: NavLayoutProps) {
  return (
    <div className="kit-nav-layout">
      <nav className="kit-nav" aria-label={label}>
        <IconButton className="kit-nav__back" icon={ArrowLeft} label={backLabel} onClick={() => onBack()} />
        {nav}
      </nav>
      <div className="kit-nav-layout__content">{children}</div>
    </div>
  );
}

interface NavItemProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: LucideIcon;
  label: string;
  selected: boolean;
}

export function NavItem({ icon: Icon, label, selected, ...rest }: NavItemProps) {
  return (
    <button
      type="button"
      className="kit-nav-item"
      title={label}
      aria-current={selected ? 'page' : undefined}
      {...rest}
    >
      <Icon />
      <span className="truncate">{label}</span>
    </button>
  );
}

/** The one centred column of `Section`s beside the navigation. */
export function FormColumn({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classNames('kit-form-column', className)} {...rest} />;
}
