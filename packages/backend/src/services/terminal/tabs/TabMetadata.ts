import type { RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import type { TerminalTab } from './TerminalTab.ts';

/** How long a tab whose machine gave no answer is left alone. */
const RETRY_PAUSE_MS = 2000;

/** The kind of system that a machine's description speaks of. */
export function inferRemoteOsFromSystemInfo(info: TerminalSystemInfo | undefined): RemoteOs | undefined {
  const platform = info?.platform.trim().toLowerCase();
  if (platform === 'win32' || platform === 'windows') return 'windows';
  if (platform === 'linux' || platform === 'darwin' || platform === 'unix') return 'unix';
  const os = info?.os.trim().toLowerCase();
  if (!os) return undefined;
  return os.includes('windows') ? 'windows' : 'unix';
}

/** Learns what machine stands behind each tab, with one question at a time. */
export class TabMetadata {
  readonly #isOpen: (tab: TerminalTab) => boolean;
  readonly #onChange: () => void;
  /** Tabs with a question under way or a pause after one, and whether they were to be asked again meanwhile. */
  readonly #asked = new Map<TerminalTab, { again: boolean }>();

  constructor(isOpen: (tab: TerminalTab) => boolean, onChange: () => void) {
    this.#isOpen = isOpen;
    this.#onChange = onChange;
  }

  /** Takes over what is known now and asks for the rest; answers whether the remote OS is another one. */
  refresh(tab: TerminalTab): boolean {
    if (!tab.record.systemInfo) this.#ask(tab);
    return learnRemoteOs(tab);
  }

  #ask(tab: TerminalTab): void {
    const earlier = this.#asked.get(tab);
    if (earlier) {
      earlier.again = true;
      return;
    }
    const question = { again: false };
    this.#asked.set(tab, question);
    void tab.backend
      .getSystemInfo(tab.record.ptyId)
      .catch(() => undefined)
      .then((info) => {
        if (!this.#isOpen(tab)) return this.#asked.delete(tab);
        if (info) {
          this.#asked.delete(tab);
          tab.record.systemInfo ??= info;
          learnRemoteOs(tab);
          return this.#onChange();
        }
        setTimeout(() => {
          this.#asked.delete(tab);
          if (question.again && this.#isOpen(tab)) this.#ask(tab);
        }, RETRY_PAUSE_MS).unref();
      });
  }
}

function learnRemoteOs({ record, backend }: TerminalTab): boolean {
  const remoteOs = backend.getRemoteOs(record.ptyId) ?? inferRemoteOsFromSystemInfo(record.systemInfo);
  if (!remoteOs || remoteOs === record.remoteOs) return false;
  record.remoteOs = remoteOs;
  return true;
}
