import type { ReactNode } from 'react';
import { Card } from '../shell/kit/Card.tsx';
import './ListCard.css';

/** A card of rows, or of one line that says why there are none. */
export function ListCard({ empty, children }: { empty: string; children: readonly ReactNode[] }) {
  return <Card>{children.length > 0 ? children : <p className="settings-empty-row">{empty}</p>}</Card>;
}
