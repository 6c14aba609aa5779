import type { TerminalTab } from './TerminalTab.ts';

/** Whether closing the tab would end or lose something of its user's; `whenUnknown` where that cannot be known. */
export async function holdsWork(
  { record, backend, commands }: TerminalTab,
  whenUnknown: boolean,
): Promise<boolean> {
  if (record.runtimeState !== 'ready') return false;
  const { shell, active } = commands;
  if (active || shell.line.hasPendingText) return true;
  const activity = shell.state.isPrompting ? backend.getActivity?.(record.ptyId) : shell.silentPrompt();
  return (await activity)?.hasJobs ?? whenUnknown;
}
