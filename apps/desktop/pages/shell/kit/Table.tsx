import type { Key, ReactNode } from 'react';
import { classNames } from './classNames.ts';

export interface Column<Row> {
  header: string;
  cell(row: Row): ReactNode;
  /** Figures: tabular, at the right. */
  numeric?: boolean;
  mono?: boolean;
  /** Takes the room that the others leave, and ends in an ellipsis. */
  grow?: boolean;
}

interface TableProps<Row> {
  /** Names the table for a screen reader. */
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  rowKey(row: Row, index: number): Key;
  /** Shown under the heads while there is no row. */
  empty?: ReactNode;
  /** A row's tooltip. */
  rowTitle?(row: Row): string;
  isSelected?(row: Row): boolean;
  onRowClick?(row: Row): void;
  className?: string;
}

export function Table<Row>({
  label,
  columns,
  rows,
  rowKey,
  rowTitle,
  empty,
  isSelected,
  onRowClick,
  className,
}: TableProps<Row>) {
  const classOf = ({ numeric, mono, grow }: Column<Row>) =>
    classNames(numeric && 'kit-table__numeric', mono && 'kit-table__mono', grow && 'kit-table__grow');
  return (
    // Where no row takes the focus the box does, so that the keyboard can scroll it.
    <div className={classNames('kit-table', className)} tabIndex={onRowClick ? undefined : 0}>
      <table aria-label={label}>
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.header} scope="col" className={classNames('caps-label', classOf(column))}>
                {column.header}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className={onRowClick ? undefined : 'selectable'}>
          {rows.map((row, index) => (
            <tr
              key={rowKey(row, index)}
              title={rowTitle?.(row)}
              aria-current={isSelected?.(row) || undefined}
              tabIndex={onRowClick && 0}
              onClick={() => onRowClick?.(row)}
              onKeyDown={(event) => {
                if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' '))
                  return;
                event.preventDefault();
                onRowClick?.(row);
              }}
            >
              {columns.map((column) => {
                const content = column.cell(row);
                return (
                  <td
                    key={column.header}
                    className={classOf(column)}
                    title={column.grow && typeof content === 'string' ? content : undefined}
                  >
                    {content}
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
      {rows.length === 0 && empty && <div className="kit-table__empty">{empty}</div>}
    </div>
  );
}
