import { TERMINAL_FRAME } from '@tovrel/shared/terminals/terminalFrame.ts';
import type { TerminalRecord, TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';
import { z } from 'zod';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';

/** The argument by which most tools take their tab. */
export const tabArgument = z.string().describe('The ID or Name of the terminal tab');

export type TerminalToolResolution =
  { ok: true; terminal: TerminalRecord; snapshot: TerminalRuntimeSnapshot } | { ok: false; message: string };

/** Finds the tab that a tool call names; a failure's message is the call's whole answer. */
export function resolveTerminalForTool(
  context: Pick<ToolExecutionContext, 'terminalService'>,
  tabIdOrName: string,
  label = 'terminal tab',
): TerminalToolResolution {
  const { found, bestMatch: terminal } = context.terminalService.resolveTerminal(tabIdOrName);
  if (!terminal) return { ok: false, message: formatTerminalReferenceError(label, tabIdOrName, found) };
  const snapshot = context.terminalService.getTerminalRuntimeSnapshot(terminal.id);
  if (!snapshot) {
    return {
      ok: false,
      message: `Error: ${capitalize(label)} "${tabIdOrName}" was closed or no longer exists.`,
    };
  }
  return { ok: true, terminal, snapshot };
}

/** A tab as the tools that type into it know it. */
export interface ToolTab {
  id: string;
  /** The name by which texts and events call it. */
  name: string;
}

/** The tab that a call names, or the answer that says why the tool cannot do `operation` there. */
export function findTabForTool(
  context: Pick<ToolExecutionContext, 'terminalService'>,
  tabIdOrName: string,
  need: 'canRunCommand' | 'canWrite',
  operation: string,
): ToolTab | string {
  const resolution = resolveTerminalForTool(context, tabIdOrName);
  if (!resolution.ok) return resolution.message;
  const { terminal, snapshot } = resolution;
  if (!snapshot[need]) return formatTerminalUnavailableForTool(snapshot, operation);
  return toToolTab(terminal);
}

/** The tab as the tools that type into it know it. */
export function toToolTab(terminal: Pick<TerminalRecord, 'title' | 'id'>): ToolTab {
  return { id: terminal.id, name: terminalDisplayName(terminal) };
}

export function formatTerminalReferenceError(
  label: string,
  tabIdOrName: string,
  found: readonly Pick<TerminalRecord, 'id'>[],
): string {
  if (found.length > 1) {
    const ids = found.map(({ id }) => id).join(', ');
    return `Error: Multiple ${label}s found for "${tabIdOrName}". Use a specific tab id: ${ids}`;
  }
  return `Error: ${capitalize(label)} "${tabIdOrName}" not found. It may have been closed by the user.`;
}

/** The name by which texts and events call a tab. */
export function terminalDisplayName({ title, id }: Pick<TerminalRecord, 'title' | 'id'>): string {
  return title || id;
}

/** Tells the model whether the output below it is live or the history of a disconnected tab. */
export function formatTerminalStatusHeader(snapshot: TerminalRuntimeSnapshot): string {
  const { id, type, runtimeState } = snapshot;
  const lines = [
    `Terminal: ${terminalDisplayName(snapshot)} (id=${id}, type=${type})`,
    ...statusLines(snapshot),
  ];
  if (runtimeState === 'exited') {
    lines.push(
      '',
      'The terminal backend session is disconnected. Any terminal output below is retained history and may be stale.',
    );
  }
  return lines.join('\n');
}

const STATE_LABELS: Partial<Record<TerminalRuntimeSnapshot['runtimeState'], string>> = {
  exited: 'disconnected',
  initializing: 'initializing',
};

/** Answers a call on a tab that exists but cannot do `operation` now. */
export function formatTerminalUnavailableForTool(
  snapshot: TerminalRuntimeSnapshot,
  operation: string,
): string {
  const { runtimeState, reconnectable, id } = snapshot;
  const state = STATE_LABELS[runtimeState] ?? 'not ready';
  const lines = [
    `Error: ${describeTerminalTab(snapshot)} is ${state}.`,
    ...statusLines(snapshot),
    '',
    `Cannot ${operation} until the terminal is connected and ready.`,
  ];
  if (runtimeState === 'exited') {
    lines.push(
      'This tab still exists because it was not closed by the user, but its backend session is no longer connected.',
    );
  }
  if (reconnectable) {
    lines.push(`Call reconnect_terminal_tab with tabIdOrName="${id}" to try to reconnect this existing tab.`);
  }
  return lines.join('\n');
}

/** The answer of a file tool for a tab whose files it cannot reach; nothing when it can. */
export function checkFilesystemForTool(
  { terminal, snapshot }: { terminal: TerminalRecord; snapshot: TerminalRuntimeSnapshot },
  operation: string,
  label = 'terminal tab',
): string | undefined {
  if (snapshot.canUseFilesystem) return undefined;
  if (terminal.capabilities.supportsFilesystem || snapshot.runtimeState !== 'ready') {
    return formatTerminalUnavailableForTool(snapshot, operation);
  }
  return `Error: ${describeTerminalTab(snapshot, label)} does not support filesystem operations.`;
}

/** The last lines that a tab shows, or the empty text when there is nothing on them. */
export function readScreen(
  terminalService: Pick<TerminalService, 'getRecentOutput'>,
  terminalId: string,
  lines?: number,
): string {
  const screen = terminalService.getRecentOutput(terminalId, lines);
  return screen.trim() === '' ? '' : screen;
}

/** What a tab shows, in the frame by which the model tells it from the tool's own words. */
export function frameTerminalContent(content: string): string {
  return TERMINAL_FRAME.begin + content + TERMINAL_FRAME.end;
}

export function capitalize(value: string): string {
  return value.charAt(0).toUpperCase() + value.slice(1);
}

function describeTerminalTab(snapshot: TerminalRuntimeSnapshot, label = 'terminal tab'): string {
  const { id, type } = snapshot;
  return `${capitalize(label)} "${terminalDisplayName(snapshot)}" (id=${id}, type=${type})`;
}

function statusLines({ runtimeState, reconnectable, lastExitCode }: TerminalRuntimeSnapshot): string[] {
  const lines = [
    'terminal_status:',
    `- runtime_state: ${runtimeState}`,
    '- tab_still_exists: true',
    `- reconnectable: ${reconnectable}`,
  ];
  if (typeof lastExitCode === 'number') lines.push(`- last_exit_code: ${lastExitCode}`);
  return lines;
}
