import type { LucideIcon } from 'lucide-react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import type { Option } from '../../shell/kit/Option.ts';
import type { AppStore } from '../../stores/AppStore.ts';

/** A record that is being edited. */
export interface Form<Draft> {
  draft: Draft;
  /** A field that is given as undefined is removed. */
  change(patch: Partial<Draft>): void;
  t: TranslationTable;
  store: AppStore;
}

interface Row {
  icon: LucideIcon;
  /** The placeholder and the name for a screen reader; no two rows of a form share one. */
  label: string;
}

export interface TextLook {
  mono?: boolean;
  masked?: boolean;
  /** More than one makes it a field of several lines. */
  lines?: number;
  /** Why the text is of no use. It is stored all the same, unless it is `refused`. */
  problem?: string;
  refused?: boolean;
}

export interface TextField extends Row, TextLook {
  control: 'text';
  value: string;
  onChange(text: string): void;
}

/** A text of which the draft keeps only the meaning: the field itself keeps how it was typed. */
export interface ParsedField extends Row {
  control: 'parsed';
  initialText: string;
  onChange(text: string): void;
}

export interface NumberField extends Row {
  control: 'number';
  value: number | undefined;
  /** May be below zero. */
  signed?: boolean;
  onChange(value: number | undefined): void;
}

export interface ChoiceField extends Row {
  control: 'choice';
  /** One that no option has, such as the id of a deleted entry, shows as an empty label. */
  value: string | undefined;
  options: readonly Option[];
  onChange(value: string): void;
}

interface TicksField extends Row {
  control: 'ticks';
  ticked: readonly string[];
  options: readonly Option[];
  emptyText: string;
  onChange(ticked: string[]): void;
}

interface NoteField extends Row {
  control: 'note';
}

/** One row of an editor, as plain data. */
export type Field = TextField | ParsedField | NumberField | ChoiceField | TicksField | NoteField;
