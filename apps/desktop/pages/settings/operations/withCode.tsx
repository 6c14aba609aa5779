import type { ReactNode } from 'react';

/** A text whose names in backquotes are drawn as code. */
export function withCode(text: string): ReactNode[] {
  return text.split('`').map((part, index) => (index % 2 ? <code key={index}>{part}</code> : part));
}
