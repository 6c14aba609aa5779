import { type UIEvent, useState } from 'react';

const PAGE_LENGTH = 60;

/** The beginning of a list that may have thousands of entries; more follow as the reader nears its end. */
export function useGrowingList<Entry>(entries: readonly Entry[], neededIndex = 0) {
  const [length, setLength] = useState(PAGE_LENGTH);
  const shown = entries.slice(0, Math.max(length, neededIndex + 1));
  const onScroll = ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: UIEvent) => {
    if (scrollHeight - scrollTop < 3 * clientHeight) setLength(shown.length + PAGE_LENGTH);
  };
  return { shown, onScroll };
}
