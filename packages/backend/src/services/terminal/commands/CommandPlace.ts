/** Where a command runs, as far as that is known. */
export interface CommandPlace {
  /** Which of the tab's shells or connections that is, in their order. */
  session: number;
  /**
   * Who reads there: the tab's own shell, or another one, as behind `ssh`, known by where the line began that has led to it.
   * Unknown where the tab's shell reports nothing, and while a program runs that may lead anywhere.
   */
  shell?: 'own' | number;
  /** Whether that is still being reached. A command may wait for it, but is not meant for the one that reads if it fails. */
  isAwaited?: boolean;
  /** The program that has the keys at another shell's prompt: one may have been started from the other. */
  program?: string;
  /** Where the tab's own shell stands. */
  directory?: string;
  /** How many lines people have sent by then. */
  sentLines: number;
}

/** Why a command that was meant for one place would run at another one. */
export type Move = 'new shell' | 'elsewhere';

export function findMove(meant: CommandPlace, now: CommandPlace): Move | undefined {
  if (now.session !== meant.session) return 'new shell';
  const isOther = (key: 'shell' | 'program' | 'directory') =>
    meant[key] !== undefined && now[key] !== undefined && meant[key] !== now[key];
  // Nobody knows where a line has led another shell.
  const mayHaveLed = now.shell !== 'own' && now.sentLines !== meant.sentLines;
  return (isOther('shell') && !now.isAwaited) || isOther('program') || isOther('directory') || mayHaveLed
    ? 'elsewhere'
    : undefined;
}
