import { useState } from 'react';

/** A flag that shows its owner's value where there is one and else its own, and reports every change. */
export function useControllableBoolean(
  value: boolean | undefined,
  fallback: boolean,
  onChange?: (value: boolean) => void,
): [boolean, (value: boolean) => void] {
  const [own, setOwn] = useState(fallback);
  const set = (next: boolean) => {
    if (value === undefined) setOwn(next);
    onChange?.(next);
  };
  return [value ?? own, set];
}
