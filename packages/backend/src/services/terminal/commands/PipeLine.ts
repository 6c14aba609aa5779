import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { OSC_PRECMD_PREFIX, OSC_PREEXEC_PREFIX } from '../shell/shellIntegrationMarkers.ts';
import { RefusedCommand, type TabLine } from './TabLine.ts';
import type { TrackedCommand } from './TrackedCommand.ts';

const [BEGIN_FORMAT, END_FORMAT] = [`${OSC_PREEXEC_PREFIX};n=%s`, `${OSC_PRECMD_PREFIX};ec=%s;n=%s`].map(
  (marker) => `${marker.replace('\x1b', '\\033')};s=%s\\007`,
);

const NO_SHELL =
  'The server gives this tab no terminal, and its shell is not of a kind whose commands can be followed without one. Nothing was run.';

/** Types commands for a shell without a terminal. It shows neither prompts nor what is typed, so other lines report. */
export class PipeLine {
  readonly #tab: TabLine;
  #lines = 0;

  constructor(tab: TabLine) {
    this.#tab = tab;
  }

  type(command: TrackedCommand): void {
    const { backend, record, write } = this.#tab;
    if (!backend.isPosixShell?.(record.ptyId)) throw new RefusedCommand(NO_SHELL);
    command.requested('pipe');
    command.lineBegins(this.#lines++);
    // The shell reads its lines from the same input as the command would.
    const line = `'eval' ${quotePosixWord(command.task.command)} </dev/null 2>&1`;
    const begin = `printf '${BEGIN_FORMAT}' ${this.#lines} "$__korvash_shell"`;
    write(`${begin}\n${line}\nprintf '${END_FORMAT}' $? ${this.#lines} "$__korvash_shell"\n`);
  }
}
