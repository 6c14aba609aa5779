/** One command of a command line as the policy judges it. */
export interface CommandPolicyEntry {
  /** Texts of which any may match a rule of any list; none for what only the mode can decide. */
  patterns: string[];
  /**
   * Further texts for what the shell ends up running: without quotes, behind `sudo` and the like. They can refuse or
   * question the command, but never allow it: whoever allows `ls *` has not allowed `sudo ls`.
   */
  runs?: string[];
  /** Texts for what the shell might run, where the line cannot be read: a ban on one of them is asked about. */
  mayRun?: string[];
  /** The entry may hide further commands, so that it is never allowed without asking. */
  uncertain?: boolean;
}

/** Gives the second text by which rules can name a command, made of the command's words. */
export type ShortForm = (tokens: readonly string[]) => string | undefined;
