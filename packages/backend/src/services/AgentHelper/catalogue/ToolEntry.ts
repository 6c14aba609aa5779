/** All that the model, the settings and the runtime know of a built-in tool beside its function. */
export interface ToolEntry {
  name: string;
  /**
   * What becomes of the other calls of the same answer: none of them runs, since the model must see this result first,
   * they take their turn, or they run at the same time where they may too, since nothing is changed.
   */
  runs: 'alone' | 'in turn' | 'side by side';
  /** Of these only one runs side by side with others, since it has many tabs at work itself. */
  worksOnManyTabs?: true;
  /** False for a tool that needs the conversation around its call. */
  inGraphs?: false;
  /** The tool behind which the model reads of this one, where that is not the one above it. */
  readAfter?: string;
  /** What the settings show; for most tools also what the model reads. */
  description: string;
  /** A one-line label. */
  shortDescription?: string;
  /** The switch of a tool that the settings do not name; absent means on. */
  defaultEnabled?: boolean;
  experimental?: boolean;
}
