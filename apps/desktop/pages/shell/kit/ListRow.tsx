import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { classNames } from './classNames.ts';

interface ListRowProps extends Omit<ComponentProps<'div'>, 'onClick' | 'children'> {
  label: ReactNode;
  /** A second line. */
  detail?: ReactNode;
  icon?: LucideIcon;
  /** A control before the row's own button, such as a check box. */
  leading?: ReactNode;
  /** Always shown at the right end: badges, a size, a switch. */
  trailing?: ReactNode;
  /** Buttons that show with the pointer or the focus, and always keep their room. */
  actions?: ReactNode;
  selected?: boolean;
  /** Makes the row a button; clicks on the controls beside its label do not reach it. */
  onClick?(event: MouseEvent): void;
}

export function ListRow({
  label,
  detail,
  icon: Icon,
  leading,
  trailing,
  actions,
  selected,
  onClick,
  className,
  ...rest
}: ListRowProps) {
  const Main = onClick ? 'button' : 'div';
  const tooltip = (text: ReactNode) => (typeof text === 'string' ? text : undefined);
  return (
    <div className={classNames('kit-row', selected && 'kit-row--selected', className)} {...rest}>
      {leading}
      <Main
        className="kit-row__main"
        {...(onClick && { type: 'button', onClick, 'aria-current': selected || undefined })}
      >
        {Icon && <Icon />}
        <span className="kit-row__text">
          <span className="truncate" title={tooltip(label)}>
            {label}
          </span>
          {detail && (
            <span className="kit-row__detail truncate" title={tooltip(detail)}>
              {detail}
            </span>
          )}
        </span>
      </Main>
      {trailing && <div className="kit-row__trailing">{trailing}</div>}
      {actions && <div className="kit-row__actions">{actions}</div>}
    </div>
  );
}
