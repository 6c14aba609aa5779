import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { classNames } from './classNames.ts';
import { InfoTooltip } from './InfoTooltip.tsx';
import { FieldLabelContext } from './useFieldLabel.ts';

interface FormRowProps {
  /** Also names the controls in the row for a screen reader. */
  label: ReactNode;
  help?: ReactNode;
  description?: ReactNode;
  /** Stands in the label's place, and the control takes the rest of the row: the form of an editor. */
  icon?: LucideIcon;
  /** Puts the control under the label, at full width. */
  stacked?: boolean;
  className?: string;
  children?: ReactNode;
}

/** One row of a card: label at the left, control at the right. */
export function FormRow({
  label,
  help,
  description,
  icon: Icon,
  stacked,
  className,
  children,
}: FormRowProps) {
  const labelId = useId();
  const form = Icon ? 'icon' : stacked ? 'stacked' : 'inline';
  return (
    <div className={classNames('kit-form-row', `kit-form-row--${form}`, className)}>
      <div className="kit-form-row__text">
        <div className="kit-form-row__label" title={Icon && typeof label === 'string' ? label : undefined}>
          {Icon && <Icon />}
          <span id={labelId} className={Icon && 'visually-hidden'}>
            {label}
          </span>
          {help && <InfoTooltip content={help} position="right" />}
        </div>
        {description && <div className="kit-form-row__description">{description}</div>}
      </div>
      <div className="kit-form-row__control">
        <FieldLabelContext value={labelId}>{children}</FieldLabelContext>
      </div>
    </div>
  );
}
