import type { TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError, waitWithSignal } from '../../../util/async/abort.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { waitForTabState } from '../../terminal/waitForTabState.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { classifyTarget, TARGET_CLASSES, type TargetClass } from './commands/osFacts.ts';
import {
  describeTarget,
  findConnectionTab,
  referenceName,
  resolveSavedConnection,
  type SavedConnection,
  toTerminalConfig,
} from './connections/savedConnections.ts';
import { truncateForFleet } from './fleetTools.ts';
import { finishSubTool, startSubTool } from './toolEvents.ts';
import { formatTerminalStatusHeader, frameTerminalContent } from './toolTabs.ts';

const PROBE_READY_TIMEOUT_MS = 30_000;
/** What a machine greets with comes right after the start of its session. */
const BANNER_SETTLE_MS = 200;
const MAX_BANNER_LENGTH = 1500;

export const probeConnectivitySchema = z.object({
  connectionNameOrId: z
    .string()
    .min(1)
    .describe('Name or id of a saved SSH connection to probe (opens a fresh tab)'),
  defaultClass: z.enum(TARGET_CLASSES).optional().describe('OS hint for classifying the probed host'),
});

/** Finds out whether a saved connection leads anywhere, without a command. Its tab stays open. */
export async function probeConnectivity(
  args: z.infer<typeof probeConnectivitySchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { signal } = context;
  const { connectionNameOrId, defaultClass } = args;
  abortIfNeeded(signal);
  startSubTool(context, {
    toolName: 'probe_connectivity',
    title: `Probe ${connectionNameOrId}`,
    input: args,
  });
  const connection = resolveSavedConnection(context, connectionNameOrId);
  const answer = connection
    ? await probe(connection, defaultClass, context)
    : `No saved SSH, WinRM, or Serial connection found for "${connectionNameOrId}". ` +
      'Use manage_ssh_connection / manage_winrm_connection / manage_serial_connection action="list" to see saved connections.';
  return finishSubTool(context, answer);
}

async function probe(
  connection: SavedConnection,
  defaultClass: TargetClass | undefined,
  context: ToolExecutionContext,
): Promise<string> {
  const { terminalService, signal } = context;
  const name = referenceName(connection);
  const existing = findConnectionTab(connection, context);
  let terminalId: string;
  try {
    terminalId = (existing ?? (await terminalService.createTerminal(toTerminalConfig(connection, context))))
      .id;
  } catch (error) {
    if (isAbortError(error)) throw error;
    return `Failed to open a tab for "${name}": ${messageOf(error)}`;
  }
  await waitForTabState(terminalService, terminalId, {
    limitMs: PROBE_READY_TIMEOUT_MS,
    signal,
    isSettled: (tab) => tab.runtimeState === 'exited' || isConnected(tab, terminalService),
  });
  await waitWithSignal(BANNER_SETTLE_MS, signal);
  // The session may have ended during that last pause.
  const snapshot = terminalService.getTerminalRuntimeSnapshot(terminalId);
  if (!snapshot) return `Tab for "${name}" disappeared before becoming ready.`;

  const target = describeTarget(connection) + (connection.kind === 'serial' ? ' baud' : '');
  const targetClass = classifyTarget(terminalService, terminalId, defaultClass);
  return [
    `Probe of "${name}" (${target}): ${judge(snapshot, terminalService)}`,
    `class=${targetClass}, state=${snapshot.runtimeState}, tab=${existing ? 'reused' : 'opened'}`,
    formatTerminalStatusHeader(snapshot),
    'Initial banner:',
    frameTerminalContent(truncateForFleet(terminalService.getRecentOutput(terminalId), MAX_BANNER_LENGTH)),
  ].join('\n');
}

function judge(snapshot: TerminalRuntimeSnapshot, terminalService: TerminalService): string {
  if (snapshot.runtimeState === 'exited') return 'UNREACHABLE (session exited)';
  return isConnected(snapshot, terminalService)
    ? 'REACHABLE'
    : `STILL CONNECTING (no session after ${PROBE_READY_TIMEOUT_MS / 1000} seconds)`;
}

/** Tabs other than SSH ones count as ready before their connection is proven; their first output tells how it went. */
function isConnected({ id, type, runtimeState }: TerminalRuntimeSnapshot, service: TerminalService): boolean {
  return runtimeState === 'ready' && (type === 'ssh' || service.getCurrentOffset(id) > 0);
}
