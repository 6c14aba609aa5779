import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseTerminalScopedFilePath } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { formatTerminalUnavailableForTool, resolveTerminalForTool } from './toolTabs.ts';

test('a tab is named by its id or its exact title', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const second = await terminalService.createTerminal({
    type: 'local',
    id: 'Local',
    title: 'other',
    cols: 80,
    rows: 24,
  });
  t.after(() => terminalService.kill(second.id));
  const found = (name: string) => {
    const resolution = resolveTerminalForTool(context, name);
    return resolution.ok ? resolution.terminal.id : resolution.message;
  };
  assert.equal(found('Local'), 'Local');
  assert.equal(found('local'), 'Error: Terminal tab "local" not found. It may have been closed by the user.');
  terminalService.setTitle(tab.id, 'other');
  assert.equal(
    found('other'),
    `Error: Multiple terminal tabs found for "other". Use a specific tab id: ${tab.id}, Local`,
  );
});

test('a disconnected tab tells the model how to go on', () => {
  const snapshot = {
    id: 'ssh-1',
    title: 'web',
    type: 'ssh',
    runtimeState: 'exited',
    isInitializing: false,
    lastExitCode: 255,
    reconnectable: true,
    canRunCommand: false,
    canWrite: false,
    canUseFilesystem: false,
  } as const;
  assert.equal(
    formatTerminalUnavailableForTool(snapshot, 'run commands in this terminal'),
    `Error: Terminal tab "web" (id=ssh-1, type=ssh) is disconnected.
terminal_status:
- runtime_state: exited
- tab_still_exists: true
- reconnectable: true
- last_exit_code: 255

Cannot run commands in this terminal until the terminal is connected and ready.
This tab still exists because it was not closed by the user, but its backend session is no longer connected.
Call reconnect_terminal_tab with tabIdOrName="ssh-1" to try to reconnect this existing tab.`,
  );
});

test('a scoped path names its tab', () => {
  const cases: [path: string, file: [terminalId: string, filePath: string] | null][] = [
    ['@terminal(local-1):/etc/hosts', ['local-1', '/etc/hosts']],
    [' @terminal( ssh%2D1 ): ~/a b ', ['ssh-1', '~/a b']],
    ['@terminal():/x', null],
    ['@terminal(a): ', null],
    ['@terminal(%E0%A4%A):/x', null],
    ['@terminal(a):/x\ny', null],
    ['/etc/hosts', null],
  ];
  for (const [path, file] of cases) {
    const parsed = parseTerminalScopedFilePath(path);
    assert.deepEqual(parsed && [parsed.terminalId, parsed.filePath], file, path);
  }
});
