import type { CommandTrackingToken, CommandTrackingUpdate } from '../TerminalBackend.ts';
import type { PromptMarkerState } from './windowsPowerShellTracking.ts';

/** How a backend reaches the files through which a PowerShell on an old Windows reports. */
export interface TrackingFiles {
  commandRequestPath?: string;
  commandOutputPath?: string;
  /**
   * The last prompt that the shell has reported, or null. While a command waits for its first marker, the time of
   * the marker decides and must be finer than a second.
   */
  readMarker(options: { needsExactTime: boolean }): Promise<PromptMarkerState | null>;
  /** Empties the marker file; false when that fails. */
  resetMarker(): Promise<boolean>;
  /** What the last command has printed, or nothing when it cannot be read. */
  readOutput(options: { needsExactTime: boolean }): Promise<string | undefined>;
}

/** Follows the commands of one PowerShell tab through files: each new prompt means that a command has ended. */
export class WindowsPowerShellTrackingChannel {
  readonly #files: TrackingFiles;
  readonly #onDirectories: (state: PromptMarkerState) => void;
  #lastState: PromptMarkerState | null = null;

  constructor(files: TrackingFiles, onDirectories: (state: PromptMarkerState) => void) {
    this.#files = files;
    this.#onDirectories = onDirectories;
  }

  /** Reads the marker anew; its directories are reported on the way. */
  async refresh(needsExactTime = false): Promise<PromptMarkerState | null> {
    const state = await this.#files.readMarker({ needsExactTime });
    if (state) {
      this.#lastState = state;
      this.#onDirectories(state);
    }
    return state;
  }

  /** The token of a command about to be sent. */
  async prepare(): Promise<CommandTrackingToken> {
    const known = this.#lastState;
    const fresh = await this.refresh().catch(() => null);
    const state = fresh ?? known;
    const { commandRequestPath, commandOutputPath } = this.#files;
    return {
      mode: 'windows-powershell-sidecar',
      baselineSequence: state?.sequence ?? 0,
      awaitingInitialFreshMarker: state ? !fresh : !(await this.#files.resetMarker()),
      ...(commandRequestPath && { dispatchMode: 'prompt-file', displayMode: 'synthetic-transcript' }),
      commandRequestPath,
      commandOutputPath,
    };
  }

  /** Answers once a prompt has followed the command; the token may learn that a marker is older than the command. */
  async poll(token: CommandTrackingToken): Promise<CommandTrackingUpdate | undefined> {
    const needsExactTime = token.awaitingInitialFreshMarker;
    const fresh = await this.refresh(needsExactTime);
    const state = fresh ?? (needsExactTime ? null : this.#lastState);
    if (!state || state.sequence <= token.baselineSequence) return undefined;

    if (token.awaitingInitialFreshMarker) {
      if (state.modifiedAtMs !== undefined && state.modifiedAtMs <= (token.dispatchedAtMs ?? 0)) {
        token.baselineSequence = state.sequence;
        return undefined;
      }
      token.awaitingInitialFreshMarker = false;
    }
    const { sequence, exitCode, cwd, homeDir } = state;
    const output = await this.#files.readOutput({ needsExactTime });
    return { mode: token.mode, sequence, exitCode, cwd, homeDir, output };
  }
}
