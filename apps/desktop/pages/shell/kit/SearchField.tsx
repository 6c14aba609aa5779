/*
 * Wraps an Input whose text belongs to the owner: typing and clearing both report through
 * `onChange`. The placeholder doubles as the accessible name unless the caller passes an
 * `aria-label`, which is spread later and wins.
 */
import { Search, X } from 'lucide-react';
import { useRef } from 'react';
import { classNames } from './classNames.ts';
import { IconButton } from './IconButton.tsx';
import { Input, type InputProps } from './Input.tsx';

interface SearchFieldProps extends Omit<InputProps, 'onChange' | 'ref'> {
  value: string;
  placeholder: string;
  clearLabel: string;
  onChange(value: string): void;
}

/** The filter above a list. */
export function SearchField({ clearLabel, onChange, className, ...rest }: SearchFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const clear = () => {
    onChange('');
    // The clear button goes away once the value is empty, so the focus moves to the input first.
    input.current?.focus();
  };
  return (
    <div className={classNames('kit-search', className)}>
      <Search />
      <Input
        ref={input}
        aria-label={rest.placeholder}
        onChange={(event) => onChange(event.target.value)}
        {...rest}
      />
      {rest.value && <IconButton icon={X} size="xs" label={clearLabel} onClick={clear} />}
    </div>
  );
}
