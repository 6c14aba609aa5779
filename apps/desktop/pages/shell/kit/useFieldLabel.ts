import { type AriaAttributes, createContext, use } from 'react';

export type Labelled = Pick<AriaAttributes, 'aria-label' | 'aria-labelledby'>;

/** The id of the label of the form row around a control. */
export const FieldLabelContext = createContext<string | undefined>(undefined);

/** The attributes that name a control: its own when it has some, else the label of its form row. */
export function useFieldLabel(own: Labelled): Labelled {
  const rowLabelId = use(FieldLabelContext);
  if (own['aria-label']) return { 'aria-label': own['aria-label'] };
  return { 'aria-labelledby': own['aria-labelledby'] ?? rowLabelId };
}
