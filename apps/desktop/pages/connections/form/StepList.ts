import type { ChoiceField, Field, TextField } from './Field.ts';

export interface StepCard {
  /** Stays with the step when it moves, and so does what was typed into its card. */
  key: string;
  kind: ChoiceField;
  name: TextField;
  fields: (Field | false)[];
  /** Absent on the first step, as `moveDown` is on the last. */
  moveUp?(): void;
  moveDown?(): void;
  remove(): void;
}

/** The ordered steps under the fields of an editor. */
export interface StepList {
  cards: StepCard[];
  add(): void;
}
