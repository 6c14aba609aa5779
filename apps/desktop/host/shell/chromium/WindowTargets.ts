import { withTimeLimit } from '@tovrel/backend/util/async/withTimeLimit.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import type { DevToolsPipe } from './DevToolsPipe.ts';

const OPEN_LIMIT_MS = 60_000;

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  /** The window whose page has opened it. */
  openerId?: string;
}

/** Tells the windows that the host has asked for from those that the browser opens by itself, and closes the latter. */
export class WindowTargets {
  readonly destroyed = new Listeners<[targetId: string]>();
  /** Tells on what address another program, the system or a PDF has made the browser open a window. */
  readonly handedIn = new Listeners<[url: string]>();
  readonly #expected = new Map<string, (targetId: string) => void>();
  readonly #judged = new Set<string>();

  /** Resolves with the target of the window that opens on `url`. */
  async expect(url: string): Promise<string> {
    const opened = new Promise<string>((resolve) => this.#expected.set(url, resolve));
    try {
      return await withTimeLimit(opened, OPEN_LIMIT_MS, 'The browser has opened no window.');
    } finally {
      this.#expected.delete(url);
    }
  }

  async watch(pipe: DevToolsPipe): Promise<void> {
    const judge = ({ targetInfo: { targetId, type, url, openerId } }: { targetInfo: TargetInfo }) => {
      if (type !== 'page' || this.#judged.has(targetId)) return;
      // The developer tools and the dialog for printing belong to a window.
      if (/^(devtools:|chrome:\/\/print\/)/.test(url)) return;
      // It has not said yet where it is going.
      if (url === '' || (url === 'about:blank' && this.#expected.size > 0)) return;
      this.#judged.add(targetId);
      const deliver = this.#expected.get(url);
      this.#expected.delete(url);
      if (deliver) return deliver(targetId);
      // It may have closed by itself meanwhile.
      pipe.call('Target.closeTarget', { targetId }).catch(() => {});
      if (!openerId) this.handedIn.notify(url);
    };
    pipe.on('Target.targetCreated', judge);
    pipe.on('Target.targetInfoChanged', judge);
    pipe.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
      if (this.#judged.delete(targetId)) this.destroyed.notify(targetId);
    });
    await pipe.call('Target.setDiscoverTargets', { discover: true });
  }
}
