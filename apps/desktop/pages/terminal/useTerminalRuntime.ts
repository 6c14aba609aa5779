import { type RefObject, useEffectEvent, useLayoutEffect, useState } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { runtimePool } from './runtime/runtimePool.ts';
import { TerminalRuntime } from './runtime/TerminalRuntime.ts';
import { listenForRecovery } from './runtime/terminalRecovery.ts';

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
    const sizes = new ResizeObserver(refit);
    sizes.observe(host.current!);
    window.addEventListener('resize', refit, { signal: listening.signal });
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
