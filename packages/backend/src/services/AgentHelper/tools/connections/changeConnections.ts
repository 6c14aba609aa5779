import type { AutomationScope } from '@tovrel/shared/automation/automation.ts';
import {
  type AutomationTarget,
  type ConnectionSettings,
  resolveScheduledTaskTargets,
} from '../../../automation/targets/resolveTargets.ts';
import type { ConnectionManager } from '../../../settings/ConnectionManager.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

/**
 * Carries out a change of the saved connections. The next login sends the stored password to whatever machine a connection
 * names then, and a playbook its secrets to all that it reaches. A text that the agent has read may have chosen that machine,
 * so the user decides, whatever the command policy allows by itself.
 */
export async function changeConnections(
  manager: ConnectionManager,
  change: (manager: ConnectionManager) => string,
  toolName: string,
  context: ToolExecutionContext,
): Promise<string> {
  const { commandPolicyService, sessionId, messageId, sendEvent, signal } = context;
  let allowed = '';
  for (;;) {
    const draft = manager.draft();
    change(draft);
    const command = describeMoves(listConnections(manager), listConnections(draft), context);
    // While the question stood, somebody may have changed what it was about.
    if (command === '' || command === allowed) return change(manager);
    const question = { sessionId, messageId, sendEvent, signal, toolName, command };
    if (!(await commandPolicyService.requestApproval(question)))
      return `Nothing was changed. User rejected: ${command}`;
    allowed = command;
  }
}

type Connections = ReturnType<typeof listConnections>;

const listConnections = (manager: ConnectionManager) => ({
  ssh: manager.listSsh(),
  winrm: manager.listWinrm(),
  serial: manager.listSerial(),
});

/** What the user decides about, a line for each; nothing where each name leads to the machine that it led to before. */
function describeMoves(
  before: Connections,
  after: Connections,
  { automationManager, commandPolicyMode }: ToolExecutionContext,
): string {
  const former = listPlaces(before);
  const current = listPlaces(after);
  const moved = Array.from(former).flatMap(([id, place]) => {
    const now = current.get(id);
    if (now === undefined) return `Delete the saved connection ${place}`;
    return now === place ? [] : `Change the saved connection ${place} to ${now}`;
  });
  const added = Array.from(current).flatMap(([id, place]) =>
    former.has(id) || commandPolicyMode === 'smart' ? [] : `Save the new connection ${place}`,
  );
  const tasks = automationManager?.listScheduledTasks().filter(({ playbookId }) => !playbookId) ?? [];
  const joined = [...(automationManager?.listPlaybooks() ?? []), ...tasks].map((work) =>
    describeReach(work, listReached(work, before), listReached(work, after)),
  );
  return [...moved, ...added, ...joined].filter(Boolean).join('\n');
}

/** The machines of the saved connections on which a playbook or task runs. */
export function listReached(
  scope: AutomationScope,
  connections: ConnectionSettings['connections'],
): string[] {
  return resolveScheduledTaskTargets(scope, { connections }).map((target) => describePlace(entryOf(target)));
}

/** The question whether it may run where it did not run before; empty when there is no such place. */
export function describeReach(
  { name }: { name: string },
  former: readonly string[],
  reached: readonly string[],
): string {
  const joined = reached.filter((place) => !former.includes(place));
  return joined.length > 0 ? `Let "${name}" run on ${joined.join(', ')}` : '';
}

function listPlaces(connections: Connections): Map<string, string> {
  const places = Object.entries(connections).flatMap(([kind, entries]) =>
    entries.map((entry) => [`${kind} ${entry.id}`, describePlace(entry)] as const),
  );
  return new Map(places);
}

function entryOf(target: AutomationTarget) {
  if (target.kind === 'ssh') return target.ssh;
  return target.kind === 'winrm' ? target.winrm : target.serial;
}

/** By these, others than the machine itself may come to hear the password. */
const WAY = /^(proxyId|transport|auth|rejectUnauthorized)$/;

/** All that tells one machine from another, under the name by which it is found; none of it can add a line to the question. */
function describePlace(entry: Connections[keyof Connections][number]): string {
  const address = 'path' in entry ? entry.path : `${entry.host}:${entry.port}`;
  const ways = Object.entries(entry).filter(([name, value]) => WAY.test(name) && `${value ?? ''}`);
  const place = [address, ...ways.map((way) => way.join(' '))].join(', ');
  return `${JSON.stringify(entry.name)} (${place.replaceAll(/\s/g, ' ')})`;
}
