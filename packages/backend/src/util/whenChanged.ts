import { isDeepStrictEqual } from 'node:util';

/** Wraps `apply` so that it is left out for a value that equals the one it last took without failing. */
export function whenChanged<Value>(apply: (value: Value) => void): (value: Value) => void {
  let last: { value: Value } | undefined;
  return (value) => {
    if (last && isDeepStrictEqual(value, last.value)) return;
    last = undefined;
    apply(value);
    last = { value: structuredClone(value) };
  };
}
