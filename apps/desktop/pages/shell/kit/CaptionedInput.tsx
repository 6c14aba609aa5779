import type { CSSProperties } from 'react';
import { Input, type InputProps } from './Input.tsx';

/** Chinese characters are twice as wide as the others. */
const WIDE = /\p{Script=Han}/gu;

/** A value hides the placeholder, and "30" alone says nothing: once filled, this field shows its name at the right end. */
export function CaptionedInput({ label, ...rest }: InputProps & { label: string }) {
  const [nameWithoutHint] = label.split(/ \(|（| — /);
  const style = { '--letters': nameWithoutHint.replace(WIDE, '--').length } as CSSProperties;
  return (
    <div className="kit-captioned" style={style}>
      <Input placeholder={label} {...rest} />
      <span className="truncate" aria-hidden>
        {nameWithoutHint}
      </span>
    </div>
  );
}
