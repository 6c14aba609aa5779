/** Where a command runs, as far as that is known. */
export interface CommandPlace {
  /** Which of the tab's shells or connections that is, in their order. */
  session: number;
  /**
   * Who reads there: the tab's own shell, or another one, as behind `ssh`, known by the prompt at which the line began that
   * has led to it. Unknown where the tab's shell reports nothing, and while a program runs that may lead anywhere.
   */
  shell?: 'own' | number;
  /** The program that has the keys at another shell's prompt: one may have been started from the other. */
  program?: string;
  /** What that prompt names: the connection to one machine may have ended on another one. */
  promptName?: string;
  /** How many line editors had been cut off by then, as by the end of their connection. */
  cutOffs?: number;
  /** Where the tab's own shell stands. */
  directory?: string;
  /** How many lines people have sent by then. */
  sentLines: number;
}

const KEYS = ['shell', 'program', 'promptName', 'cutOffs', 'directory'] as const;

/** Why a command that was meant for one place would run at another one. */
export type Move = 'new shell' | 'elsewhere';

export function findMove(meant: CommandPlace, now: CommandPlace): Move | undefined {
  if (now.session !== meant.session) return 'new shell';
  const isOther = (key: (typeof KEYS)[number]) =>
    meant[key] !== undefined && now[key] !== undefined && meant[key] !== now[key];
  // Nobody knows where a line has led another shell.
  const mayHaveLed = now.shell !== 'own' && now.sentLines !== meant.sentLines;
  return KEYS.some(isOther) || mayHaveLed ? 'elsewhere' : undefined;
}
