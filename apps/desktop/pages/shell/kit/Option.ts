/** One choice of a select, a radio group or a segmented control. */
export interface Option<Value extends string = string> {
  value: Value;
  label: string;
}

/** The options of a table of labels by value, such as a group of the translations, in its order. */
export function optionsOf<Value extends string>(labels: Readonly<Record<Value, string>>): Option<Value>[] {
  return (Object.keys(labels) as Value[]).map((value) => ({ value, label: labels[value] }));
}
