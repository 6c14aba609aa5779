import type { ShellLanguage } from '../shell/shellIntegrationMarkers.ts';
import { writtenCommand, writtenForFish, writtenForPowerShell } from './typedCommand.ts';

/**
 * Keys that no keyboard has, by which the system and the tab's own shell share the command line. The shell answers both
 * with whether something stands on it, and leaves that as it is.
 */
export interface LineKeys {
  /** Only asks. */
  readonly ask: string;
  /**
   * Brings a command, which the shell reads past its line editor. On an empty line it is what the shell runs next after its
   * answer, however much was typed before and however late the shell reads it. Otherwise it comes to nothing.
   */
  readonly begin: string;
  /** The command as it follows the second key, for a line whose prompt is that wide. */
  readonly write: (command: string, promptWidth: number) => string;
}

export const LINE_KEYS: Record<ShellLanguage, LineKeys> = {
  sh: { ask: '\x1b[5747h', begin: '\x1b[5747l', write: writtenCommand },
  // It ignores sequences that it does not know. These stand for characters that nobody uses.
  fish: { ask: '\x1b[57470u', begin: '\x1b[57471u', write: writtenForFish },
  // F12 and a letter: the console of Windows hands on no key that it does not know.
  powershell: { ask: '\x1b[24~h', begin: '\x1b[24~l', write: writtenForPowerShell },
};
