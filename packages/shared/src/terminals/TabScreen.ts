/** A tab's screen and scrollback, as output that draws them in an empty emulator of the same size. */
export interface TabScreen {
  data: string;
  cols: number;
  rows: number;
  /** Where the tab's output goes on, counted in all that it has ever shown. */
  offset: number;
}
