/** One choice of a select, a radio group or a segmented control. */
export interface Option<Value extends string = string> {
  value: Value;
  label: string;
}
