import { type RefObject, useEffectEvent, useLayoutEffect, useState } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { runtimePool } from './runtime/runtimePool.ts';
import { TerminalRuntime } from './runtime/TerminalRuntime.ts';
import { listenForRecovery } from './runtime/terminalRecovery.ts';

/** So long a divider or a window's edge must rest before the terminals follow. */
const REST_MS = 200;

/** Holds the tab's runtime while the caller is mounted, shown in `host` and fitted to it. */
export function useTerminalRuntime(
  store: AppStore,
  tab: TerminalTab,
  host: RefObject<HTMLElement | null>,
  isActive: boolean,
): TerminalRuntime | undefined {
  const [runtime, setRuntime] = useState<TerminalRuntime>();
  const createRuntime = useEffectEvent(() => new TerminalRuntime(store, tab));

  useLayoutEffect(() => {
    const held = runtimePool.acquireRuntime(tab.id, createRuntime);
    const detach = held.attachRuntimeToHost(host.current!);
    const refit = () => held.refit();
    const listening = new AbortController();
    const onResize = atEdgesOfBursts(refit, listening.signal);
    const sizes = new ResizeObserver(onResize);
    sizes.observe(host.current!);
    window.addEventListener('resize', onResize, { signal: listening.signal });
    listenForRecovery(refit, listening.signal);
    setRuntime(held);
    return () => {
      listening.abort();
      sizes.disconnect();
      detach();
      runtimePool.releaseRuntime(tab.id);
    };
  }, [tab.id, host]);

  useLayoutEffect(() => runtime?.setActive(isActive), [runtime, isActive]);
  return runtime;
}

/** Each new size reflows the scrollback and has the tab's program draw again: not for every frame of a drag. */
function atEdgesOfBursts(refit: () => void, signal: AbortSignal): () => void {
  let resting: ReturnType<typeof setTimeout> | undefined;
  signal.addEventListener('abort', () => clearTimeout(resting));
  return () => {
    if (resting === undefined) refit();
    clearTimeout(resting);
    resting = setTimeout(() => {
      resting = undefined;
      refit();
    }, REST_MS);
  };
}
