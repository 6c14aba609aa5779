/*
 * Opens a WinRM tab straight on the backend and gathers what it prints and how it exits. The
 * configuration is built from a test host's address and login, and the tab is handed over only
 * after its first output.
 */
import type { TestContext } from 'node:test';
import { WinRMBackend } from '@tovrel/backend/services/winrm/WinRMBackend.ts';
import type { WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { WinrmHost } from './startWinrmHost.ts';

export function winrmTabConfig(
  host: WinrmHost,
  changes: Partial<WinrmConnectionConfig> = {},
): WinrmConnectionConfig {
  // Later spreads win: the host supplies address and login, and `changes` can override even those.
  return { type: 'winrm', id: 'w', title: 'Windows', cols: 80, rows: 24, ...host, ...changes };
}

/** A tab without a terminal service, with everything that it has shown. */
export async function openWinrmTab(
  t: TestContext,
  host: WinrmHost,
  changes?: Partial<WinrmConnectionConfig>,
) {
  const backend = new WinRMBackend();
  const id = await backend.spawn(winrmTabConfig(host, changes));
  t.after(() => backend.kill(id));
  const shown: string[] = [];
  const exits: number[] = [];
  backend.onExit(id, (code) => exits.push(code));
  await new Promise<void>((resolve) => {
    // The listener stays after the first output, so `shown` keeps growing; further calls of
    // `resolve` do nothing.
    backend.onData(id, (data) => {
      shown.push(data);
      resolve();
    });
  });
  const run = (command: string, timeoutMs?: number, signal?: AbortSignal) =>
    backend.executeCommand(id, command, { timeoutMs, signal });
  return { backend, id, shown, exits, run };
}
