import type { TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError } from '../../../util/async/abort.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { waitForTabState } from '../../terminal/waitForTabState.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  CONNECTION_KIND_LABELS,
  describeTarget,
  findConnectionTab,
  referenceName,
  resolveSavedConnection,
  type SavedConnection,
  toTerminalConfig,
} from './connections/savedConnections.ts';
import { finishSubTool, reportToolCall, startSubTool } from './toolEvents.ts';
import { formatTerminalStatusHeader, resolveTerminalForTool, terminalDisplayName } from './toolTabs.ts';

export const openTerminalTabSchema = z.object({
  connectionNameOrId: z
    .string()
    .describe('The Name or ID of a saved SSH connection to open as a new terminal tab'),
});

/** The longest wait for a tab; the attempt itself goes on after it. */
const RECONNECT_READY_TIMEOUT_MS = 45_000;

/** Opens a tab for a saved connection, and answers once it can be used, or how it stands after a while. */
export async function openTerminalTab(
  args: z.infer<typeof openTerminalTabSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService } = context;
  abortIfNeeded(signal);
  const decline = (answer: string) => {
    reportToolCall(context, 'open_terminal_tab', args, answer);
    return answer;
  };
  const connection = resolveSavedConnection(context, args.connectionNameOrId);
  if (!connection) return decline(describeUnknownConnection(args.connectionNameOrId, context));
  const name = referenceName(connection);
  const existing = findConnectionTab(connection, context);
  if (existing) {
    const answer = `A terminal tab for saved connection "${name}" is already open`;
    return decline(withStatus(answer, terminalService, existing.id));
  }

  startSubTool(context, {
    toolName: 'open_terminal_tab',
    title: `Open ${connection.entry.name || addressOf(connection)}`,
    hint: describeTarget(connection),
    input: args,
  });
  const open = async () => {
    const tab = await terminalService.createTerminal(toTerminalConfig(connection, context));
    const state = await waitForReconnectTerminalState(terminalService, tab.id, signal);
    if (!state) return `The tab for "${name}" was closed while it connected.`;
    const label = CONNECTION_KIND_LABELS[connection.kind];
    const answer = `Opened a new ${label} terminal tab for saved connection "${name}"`;
    return withStatus(answer, terminalService, tab.id);
  };
  const answer = await open().catch((error) => {
    if (isAbortError(error)) throw error;
    return `Failed to open terminal tab for "${name}": ${messageOf(error)}`;
  });
  return finishSubTool(context, answer);
}

function addressOf({ kind, entry }: SavedConnection): string {
  return kind === 'serial' ? entry.path : entry.host;
}

function describeUnknownConnection(nameOrId: string, context: ToolExecutionContext): string {
  const groups = [
    ['SSH', context.savedSshConnections],
    ['WinRM', context.savedWinrmConnections],
    ['Serial', context.savedSerialConnections],
  ] as const;
  const available = groups.flatMap(([label, entries]) => {
    const names = entries.map(({ name, id }) => name || id).filter(Boolean);
    return names.length > 0 ? [`${label}: ${names.join(', ')}`] : [];
  });
  const hint =
    available.length > 0
      ? `Available saved connections — ${available.join('; ')}.`
      : 'No saved SSH/WinRM/Serial connections are configured in Connections.';
  return (
    `No saved SSH, WinRM, or Serial connection found for "${nameOrId}". ${hint} Save the connection first ` +
    '(manage_ssh_connection / manage_winrm_connection / manage_serial_connection), or pass the exact Name/ID shown there.'
  );
}

/** The answer, and what the model has to know of the tab. */
function withStatus(answer: string, terminalService: TerminalService, terminalId: string): string {
  const snapshot = terminalService.getTerminalRuntimeSnapshot(terminalId);
  return snapshot ? `${answer}\n${formatTerminalStatusHeader(snapshot)}` : answer;
}

export const reconnectTerminalTabSchema = z.object({
  tabIdOrName: z.string().describe('The ID or Name of the disconnected SSH terminal tab to reconnect'),
});

/** Brings a disconnected SSH tab back and says whether it can be used again. */
export async function reconnectTerminalTab(
  args: z.infer<typeof reconnectTerminalTabSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService } = context;
  abortIfNeeded(signal);
  const resolution = resolveTerminalForTool(context, args.tabIdOrName);
  if (!resolution.ok) {
    reportToolCall(context, 'reconnect_terminal_tab', args, resolution.message);
    return resolution.message;
  }
  const { terminal, snapshot } = resolution;
  startSubTool(context, {
    toolName: 'reconnect_terminal_tab',
    title: `Reconnect ${terminalDisplayName(terminal)}`,
    hint: snapshot.runtimeState,
    input: args,
  });
  const answer = await reconnect(snapshot, context).catch((error) => {
    if (isAbortError(error)) throw error;
    return withStatus(`Reconnect failed: ${messageOf(error)}`, terminalService, terminal.id);
  });
  return finishSubTool(context, answer);
}

async function reconnect(
  before: TerminalRuntimeSnapshot,
  { terminalService, sessionId, signal }: ToolExecutionContext,
): Promise<string> {
  const tab = `Terminal tab "${terminalDisplayName(before)}"`;
  const describe = (snapshot: TerminalRuntimeSnapshot, finding: string) =>
    `${formatTerminalStatusHeader(snapshot)}\n${finding}`;
  if (before.runtimeState === 'ready') {
    return describe(before, `${tab} is already connected. No reconnect was attempted.`);
  }
  if (before.runtimeState === 'initializing') {
    return describe(
      before,
      `${tab} is already initializing. Wait briefly, then verify it with read_terminal_tab or exec_command.`,
    );
  }
  if (!before.reconnectable) {
    return describe(
      before,
      'Cannot reconnect this tab. Only disconnected SSH tabs with a saved SSH config are reconnectable.',
    );
  }

  await terminalService.reconnectTerminal(before.id);
  const after = await waitForReconnectTerminalState(terminalService, before.id, signal);
  if (!after) {
    return (
      `Reconnect was requested for terminal tab "${terminalDisplayName(before)}", ` +
      'but the tab was closed before readiness could be confirmed.'
    );
  }
  switch (after.runtimeState) {
    case 'ready':
      terminalService.chatLearnsPlace(before.id, sessionId);
      return describe(
        after,
        'Reconnect succeeded. The existing terminal tab is ready again. ' +
          'Re-validate the remote working directory and environment before continuing.',
      );
    case 'exited':
      return describe(
        after,
        'Reconnect was attempted, but the terminal disconnected again before becoming ready.',
      );
    default:
      return describe(
        after,
        `Reconnect was requested, but the terminal is still initializing after ${RECONNECT_READY_TIMEOUT_MS / 1000} seconds. ` +
          'Check the tab again before running commands.',
      );
  }
}

/** Answers the tab once it is ready or disconnected, or as it is when the time is up; null when it was closed. */
export function waitForReconnectTerminalState(
  terminalService: TerminalService,
  terminalId: string,
  signal?: AbortSignal,
): Promise<TerminalRuntimeSnapshot | null> {
  return waitForTabState(terminalService, terminalId, {
    limitMs: RECONNECT_READY_TIMEOUT_MS,
    signal,
    isSettled: ({ runtimeState }) => runtimeState === 'ready' || runtimeState === 'exited',
  });
}

export const closeTerminalTabSchema = z.object({
  tabIdOrName: z
    .string()
    .min(1)
    .describe(
      'The ID or exact name of the terminal tab to close. Resolve it first with read_terminal_tab when unsure.',
    ),
  reason: z
    .string()
    .optional()
    .describe(
      'A short human-readable reason that is recorded in the tool output, such as "cleanup after transfer"',
    ),
});

/** Closes a tab, unless nobody could work in any other one then. */
export async function closeTerminalTab(
  args: z.infer<typeof closeTerminalTabSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal, terminalService } = context;
  abortIfNeeded(signal);
  const decline = (answer: string) => {
    reportToolCall(context, 'close_terminal_tab', args, answer);
    return answer;
  };
  const resolution = resolveTerminalForTool(context, args.tabIdOrName);
  if (!resolution.ok) return decline(resolution.message);
  const { id, type } = resolution.terminal;
  const name = terminalDisplayName(resolution.terminal);
  if (!terminalService.getAllTerminals().some((terminal) => terminal.id !== id)) {
    return decline(
      `Refusing to close terminal tab "${name}" (id=${id}): it is the only open tab. At least one terminal tab must remain open.`,
    );
  }

  startSubTool(context, { toolName: 'close_terminal_tab', title: `Close ${name}`, hint: type, input: args });
  try {
    terminalService.kill(id);
  } catch (error) {
    return finishSubTool(context, `Failed to close terminal tab "${name}": ${messageOf(error)}`);
  }
  const reason = args.reason ? ` Reason: ${args.reason}` : '';
  const remaining = terminalService.getDisplayTerminals().length;
  return finishSubTool(
    context,
    `Closed terminal tab "${name}" (id=${id}, type=${type}).${reason} ${remaining} tab(s) remain open.`,
  );
}
