import type { AutomationScope } from '@tovrel/shared/automation/automation.ts';
import type {
  SavedConnections,
  SavedJumpHost,
  SavedSerialConnection,
  SavedSshConnection,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import { winrmLineSystem } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { nameKey } from '../catalogue/names.ts';

export type AutomationTarget = { name: string } & (
  | { kind: 'ssh'; ssh: SavedSshConnection }
  | { kind: 'winrm'; winrm: SavedWinrmConnection }
  | { kind: 'serial'; serial: SavedSerialConnection }
);

/** All that a run reads of the settings. */
export interface ConnectionSettings {
  connections?: { [List in keyof SavedConnections]?: Readonly<SavedConnections[List]> };
}

/** What stands in a run's record in place of targets when its scope finds none. */
export const UNMATCHED_SCOPE = {
  target: 'scope',
  ok: false,
  error: 'its scope matches no saved connection',
} as const;

/** The names in the scope that no saved connection has. A machine that was renamed must not drop out of a run unseen. */
export function findLostTargets(scope: AutomationScope, settings: ConnectionSettings) {
  const found = new Set(resolveScheduledTaskTargets(scope, settings).map(({ name }) => nameKey(name)));
  if (found.size === 0) return isLocalScope(scope) ? [] : [UNMATCHED_SCOPE];
  const lost = (scope.targets ?? []).filter((name) => !found.has(nameKey(name)));
  return lost.map((target) => ({ target, ok: false, error: `no saved connection is named "${target}"` }));
}

/** Only such a scope means this machine; one that names something and finds nothing means no machine at all. */
export function isLocalScope({ groupId, tags, targets }: AutomationScope): boolean {
  return !groupId && !tags?.length && !targets?.length;
}

/** The saved connections in the scope, each once: SSH, then WinRM, then serial, in their saved order. */
export function resolveScheduledTaskTargets(
  scope: AutomationScope,
  { connections }: ConnectionSettings,
): AutomationTarget[] {
  // A blank entry must not find the machines that have no name.
  const keysOf = (entries: readonly string[] = []) => new Set(entries.map(nameKey).filter(Boolean));
  const names = keysOf(scope.targets);
  const wantedTags = keysOf(scope.tags);
  const inScope = <Entry extends { name: string; groupId?: string; tags?: string[] }>(
    entries: readonly Entry[] = [],
  ) =>
    entries.filter(
      (entry) =>
        isPlainObject(entry) &&
        ((scope.groupId && entry.groupId === scope.groupId) ||
          names.has(nameKey(entry.name)) ||
          (Array.isArray(entry.tags) && entry.tags.some((tag) => wantedTags.has(nameKey(tag))))),
    );
  return [
    ...inScope(connections?.ssh).map((ssh) => ({ name: ssh.name, kind: 'ssh' as const, ssh })),
    ...inScope(connections?.winrm).map((winrm) => ({ name: winrm.name, kind: 'winrm' as const, winrm })),
    ...inScope(connections?.serial).map((serial) => ({ name: serial.name, kind: 'serial' as const, serial })),
  ];
}

/** The machines in the scopes, each once, as people know them. */
export function nameMachines(scopes: readonly AutomationScope[], settings: ConnectionSettings): string[] {
  const names = scopes.flatMap((scope) =>
    isLocalScope(scope)
      ? ['this machine']
      : resolveScheduledTaskTargets(scope, settings).map(({ name }) => name),
  );
  return [...new Set(names)];
}

/** By whose rules the machines in the scopes read lines, as far as their saved connections tell; else it is bash's. */
export function findTargetSystems(scopes: readonly AutomationScope[], settings: ConnectionSettings) {
  const targets = scopes.flatMap((scope) =>
    isLocalScope(scope) ? [undefined] : resolveScheduledTaskTargets(scope, settings),
  );
  return targets.map((target) => (target?.kind === 'winrm' ? winrmLineSystem(target.winrm) : undefined));
}

/** Tells a target from every other machine: its saved connection may be made to lead elsewhere. */
export function identifyMachine(target: AutomationTarget) {
  const { name, kind } = target;
  if (kind === 'serial') return { name, kind, path: target.serial.path };
  if (kind === 'ssh') return { name, kind, route: routeTo(target.ssh) };
  const { host, port } = target.winrm;
  return { name, kind, host, port };
}

/** The machine and its jump hosts, each with its proxy: a private address is another machine in every network. */
function routeTo({ host, port, proxyId, jumpHost }: SavedJumpHost): object[] {
  return [{ host, port, proxyId }, ...(jumpHost ? routeTo(jumpHost) : [])];
}

export function addressOf({ kind, name }: { kind: string; name: string }): string {
  return `${kind}://${name}`;
}
