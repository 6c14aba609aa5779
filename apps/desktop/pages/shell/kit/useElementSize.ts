import { type RefObject, useLayoutEffect, useState } from 'react';

/** The size of an element's client box in pixels; 0 by 0 until it has been measured. */
export function useElementSize(ref: RefObject<HTMLElement | null>): { width: number; height: number } {
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const read = () => {
      const { clientWidth: width, clientHeight: height } = element;
      setSize((before) => (before.width === width && before.height === height ? before : { width, height }));
    };
    const resizes = new ResizeObserver(read);
    resizes.observe(element);
    read();
    return () => resizes.disconnect();
  }, [ref]);
  return size;
}
