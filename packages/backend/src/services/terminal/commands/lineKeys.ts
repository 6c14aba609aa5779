import type { ShellLanguage } from '../shell/shellIntegrationMarkers.ts';
import { writtenCommand, writtenForFish, writtenForPowerShell } from './typedCommand.ts';

/**
 * Keys that no keyboard has, by which the system and the tab's own shell share the command line. The shell answers the
 * first two with an empty line that nobody else has begun.
 */
export interface LineKeys {
  /** Asks for that line. */
  readonly ask: string;
  /**
   * Brings a command, which the shell reads past its line editor, puts on the line and runs: it is what the shell runs
   * next after its answer, however much was typed before and however late the shell reads it.
   */
  readonly begin: string;
  /** Puts what they have taken off the line back on it. */
  readonly giveBack: string;
  /** The command as it follows the second key, for a line whose prompt is that wide. */
  readonly write: (command: string, promptWidth: number) => string;
}

export const LINE_KEYS: Record<ShellLanguage, LineKeys> = {
  sh: { ask: '\x1b[5747h', begin: '\x1b[5747l', giveBack: '\x1b[5747r', write: writtenCommand },
  // It ignores sequences that it does not know. These stand for characters that nobody uses.
  fish: { ask: '\x1b[57470u', begin: '\x1b[57471u', giveBack: '\x1b[57472u', write: writtenForFish },
  // F12 and a letter: the console of Windows hands on no key that it does not know.
  powershell: { ask: '\x1b[24~h', begin: '\x1b[24~l', giveBack: '\x1b[24~r', write: writtenForPowerShell },
};
