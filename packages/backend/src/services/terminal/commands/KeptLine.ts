import { LINE_KEYS } from '../shell/shellIntegrationMarkers.ts';
import type { TabLine } from './TabLine.ts';

/** How long fish may take to draw its line without what it has taken. */
const TAKEN_LIMIT_MS = 500;
/** How long a command may run on that its caller has given up, until the line comes back behind it. */
const RETURN_LIMIT_MS = 10_000;

/** The line that somebody has begun in a fish with hooks, which keeps it while a command of the system runs. */
export class KeptLine {
  readonly #tab: TabLine;
  #isKept = false;
  /** Whether no other command comes before it. */
  #isDue = false;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  sessionStarted(): void {
    this.#isKept = false;
    this.#isDue = false;
  }

  commandComes(): void {
    this.#isDue = false;
  }

  /** Takes it off the command line; false where the shell would not bring it back. */
  async take(signal: AbortSignal): Promise<boolean> {
    const { screen, line } = this.#tab;
    if (!screen.takesLineKeys) return false;
    const shown = screen.textBeforeCursor;
    this.#isKept = true;
    this.#write(LINE_KEYS.ask);
    line.hasPendingText = false;
    await screen.until(() => screen.textBeforeCursor !== shown, TAKEN_LIMIT_MS, signal);
    return true;
  }

  /** The key to send right before a command, which must not join what has come to the line since; none elsewhere. */
  takeAgain(): string {
    const { screen, line } = this.#tab;
    if (!screen.takesLineKeys) return '';
    this.#isKept ||= line.hasPendingText;
    return LINE_KEYS.ask;
  }

  /** Puts it back once the shell prompts, before what has been typed since. */
  async giveBack(): Promise<void> {
    const { screen, line } = this.#tab;
    if (!this.#isKept) return;
    this.#isDue = true;
    const isPrompting = () => screen.takesLineKeys && screen.isEditingLine;
    await screen.until(() => isPrompting() || !this.#isDue, RETURN_LIMIT_MS);
    if (!this.#isDue || !isPrompting()) return;
    this.#isDue = false;
    this.#isKept = false;
    this.#write(LINE_KEYS.giveBack);
    line.textGivenBack();
  }

  #write(keys: string): void {
    const { backend, record } = this.#tab;
    backend.write(record.ptyId, keys);
  }
}
