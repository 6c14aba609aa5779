import type { TerminalTab } from './TerminalTab.ts';

/** Whether closing the tab would end or lose something of its user's; `whenUnknown` where that cannot be known. */
export async function holdsWork(
  { record, backend, commands, input }: TerminalTab,
  whenUnknown: boolean,
): Promise<boolean> {
  if (input.isHolding) return true;
  if (record.runtimeState !== 'ready') return false;
  const { shell, active } = commands;
  if (active || shell.line.hasPendingText) return true;
  try {
    const activity = shell.state.isPrompting ? backend.getActivity?.(record.ptyId) : shell.silentPrompt();
    return (await activity)?.hasJobs ?? whenUnknown;
  } catch {
    // What keeps the machine from answering may well be a job of this very tab.
    return true;
  }
}
