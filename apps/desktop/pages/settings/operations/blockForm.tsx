/*
 * Supplies the parts that forms for a settings block are built from: a frame with the save button,
 * controls tied to a record, and an editable list of records. Nothing here holds the draft. A
 * control reports a change of one key, `DraftRows` merges it into a copy of the row list and hands
 * that to `onChange`, and the owner must pass the new rows back for the edit to show.
 */
import { Plus, Trash2 } from 'lucide-react';
import { type ComponentProps, type CSSProperties, type ReactNode, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Button } from '../../shell/kit/Button.tsx';
import { CaptionedInput } from '../../shell/kit/CaptionedInput.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { Checkbox } from '../../shell/kit/Checkbox.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { Select } from '../../shell/kit/Select.tsx';
import type { BlockDraft } from './useBlockDraft.ts';
import './operations.css';

interface BlockSectionProps {
  title: string;
  description: ReactNode;
  /** What does not happen, in spite of what the form asks for. */
  limits?: string;
  /**
   * The section needs only the state of saving; the draft itself is the business of the children.
   */
  block: Pick<BlockDraft<unknown>, 'canSave' | 'isSaving' | 'savedAt' | 'hasGaps' | 'save'>;
  children: ReactNode;
}

/** A section that is written as a whole, by its one button. */
export function BlockSection({
  title,
  description,
  limits,
  block: { canSave, isSaving, savedAt, hasGaps, save },
  children,
}: BlockSectionProps) {
  const { common, operations: texts } = useTexts();
  // The status span is rendered even while it is empty, because screen readers announce changes
  // within a live region that is already there.
  return (
    <Section
      className="block-form"
      title={title}
      description={
        <>
          {description}{' '}
          <span role="status" className="block-form__saved">
            {savedAt && texts.savedAt(savedAt.toLocaleTimeString())}
          </span>
        </>
      }
      actions={
        <Button size="sm" variant="primary" disabled={!canSave} onClick={save}>
          {isSaving ? common.saving : texts.save}
        </Button>
      }
    >
      {limits && (
        <Notice boxed tone="warning">
          {limits}
        </Notice>
      )}
      {hasGaps && (
        <Notice boxed tone="warning">
          {texts.gap}
        </Notice>
      )}
      {children}
    </Section>
  );
}

/**
 * The keys whose values fit `Value`, so that a text input cannot be tied to a boolean. An optional
 * member such as `profileId?: string` may be undefined, so it does not count as a string; `-?`
 * keeps undefined out of the resulting union.
 */
type KeysOf<Row, Value> = { [Key in keyof Row]-?: Row[Key] extends Value ? Key : never }[keyof Row];

/** The controls of one record, each tied to a member of it. The one of `gap` is marked as missing. */
export function fieldsOf<Row>(row: Row, change: (changes: Partial<Row>) => void, gap?: keyof Row) {
  // `set('name')('x')` calls `change({ name: 'x' })`. The cast is needed because a computed key
  // loses its exact type.
  const set = (key: keyof Row) => (value: unknown) => change({ [key]: value } as Partial<Row>);
  return {
    // `more` is spread last, so it can replace the props set before it. Without a gap no key
    // equals undefined, and no input is marked.
    text: (
      key: KeysOf<Row, string>,
      placeholder: string,
      more?: Partial<ComponentProps<typeof CaptionedInput>>,
    ) => (
      <CaptionedInput
        label={placeholder}
        value={String(row[key])}
        placeholder={placeholder}
        title={String(row[key]) || placeholder}
        aria-label={more?.label ?? placeholder}
        invalid={key === gap}
        onChange={({ target }) => set(key)(target.value)}
        {...more}
      />
    ),
    // A value without a label is shown as it is, so `labels` need name only the exceptions.
    choice: <Key extends KeysOf<Row, string>>(
      key: Key,
      label: string,
      values: readonly (Row[Key] & string)[],
      labels: Record<string, string> = {},
    ) => (
      <Select
        aria-label={label}
        value={String(row[key])}
        options={values.map((value) => ({ value, label: labels[value] ?? value }))}
        onChange={set(key)}
      />
    ),
    check: (key: KeysOf<Row, boolean>, label: string) => (
      <Checkbox aria-label={label} checked={row[key] === true} onChange={set(key)}>
        <span className="draft-check-label">{label}</span>
      </Checkbox>
    ),
  };
}

interface DraftRowsProps<Row> {
  rows: readonly Row[];
  onChange(rows: Row[]): void;
  /** Tells which field of a row to mark as missing. */
  gapIn: false | ((row: Row) => keyof Row | undefined);
  /** Makes a table of it: its column heads, and their widths in a grid. */
  table?: { heads: string[]; columns: string };
  emptyText?: string;
  addLabel: string;
  newRow(): Row;
  /**
   * The row is passed beside its controls because the caller may choose fields by its content,
   * such as its type.
   */
  children(fields: ReturnType<typeof fieldsOf<Row>>, remove: ReactNode, row: Row): ReactNode;
}

/** A list of records that are edited in their places. */
export function DraftRows<Row>({
  rows,
  onChange,
  gapIn,
  table,
  emptyText,
  addLabel,
  newRow,
  children,
}: DraftRowsProps<Row>) {
  const texts = useTexts().operations;
  const list = useRef<HTMLDivElement>(null);
  // The cast lets a CSS custom property through, which `CSSProperties` does not know.
  const style = { '--columns': table?.columns } as CSSProperties;
  const add = () => {
    // Without `flushSync` the new row would not be in the DOM yet, and the next line would focus
    // an input of the row before it. The new row is the last child, since the text for an empty
    // list is gone once there is a row.
    flushSync(() => onChange([...rows, newRow()]));
    list.current?.lastElementChild?.querySelector('input')?.focus();
  };
  // Rows are keyed by place, since an id can itself be edited: keyed by id, a row would be mounted
  // anew at each keystroke and lose the focus. `with` and `toSpliced` return copies, so the `rows`
  // prop is left unchanged.
  return (
    <>
      <Card ref={list} className={table && 'draft-table'} style={style}>
        {table && (
          <div className="draft-row draft-table__head caps-label">
            {table.heads.map((head) => (
              <span key={head}>{head}</span>
            ))}
          </div>
        )}
        {rows.map((row, place) => (
          <div key={place} className="draft-row">
            {children(
              fieldsOf(
                row,
                (changes) => onChange(rows.with(place, { ...row, ...changes })),
                gapIn ? gapIn(row) : undefined,
              ),
              <IconButton
                className="draft-row__remove"
                icon={Trash2}
                label={texts.remove}
                size="sm"
                onClick={() => onChange(rows.toSpliced(place, 1))}
              />,
              row,
            )}
          </div>
        ))}
        {rows.length === 0 && emptyText && <p className="draft-rows__empty">{emptyText}</p>}
      </Card>
      <Button className="draft-rows__add" icon={Plus} onClick={add}>
        {addLabel}
      </Button>
    </>
  );
}
