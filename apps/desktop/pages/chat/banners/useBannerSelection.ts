import { useEffect, useRef, useState } from 'react';

/** A click selects a banner and a press anywhere else lets it go. Only a selected banner takes the wheel. */
export function useBannerSelection() {
  const ref = useRef<HTMLDivElement>(null);
  const [isSelected, setSelected] = useState(false);
  useEffect(() => {
    if (!isSelected) return;
    const onPress = ({ target }: MouseEvent) => setSelected(ref.current?.contains(target as Node) ?? false);
    document.addEventListener('mousedown', onPress, true);
    return () => document.removeEventListener('mousedown', onPress, true);
  }, [isSelected]);
  return { ref, 'data-selected': isSelected || undefined, onClick: () => setSelected(true) };
}
