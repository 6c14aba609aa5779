import { CREDENTIAL_FIELDS, type TabConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { distinctIds } from '../distinctIds.ts';
import { outlineConfig, type TerminalTab } from '../terminals/TerminalTab.ts';

const RUNTIME_STATES = ['initializing', 'ready', 'exited'] as const;

/** A terminal tab on its way to another window. It passes the shared store, so its `config` holds no secret. */
export type WindowingTerminalTabSnapshot = Pick<
  TerminalTab,
  'id' | 'title' | 'config' | 'connectionRef' | 'runtimeState' | 'lastExitCode'
>;

export function toWindowingTerminalTabSnapshot(tab: TerminalTab): WindowingTerminalTabSnapshot {
  return normalizeWindowingTerminalTabSnapshot(tab)!;
}

/** Snapshots of those ids that name a tab; undefined in place of an empty list. */
export function collectWindowingTerminalTabSnapshots(
  store: { readonly terminalTabs: readonly TerminalTab[] },
  tabIds: readonly string[],
): WindowingTerminalTabSnapshot[] | undefined {
  const tabs = distinctIds(tabIds).map((id) => store.terminalTabs.find((tab) => tab.id === id));
  const snapshots = tabs.flatMap((tab) => (tab ? [toWindowingTerminalTabSnapshot(tab)] : []));
  return snapshots.length > 0 ? snapshots : undefined;
}

/** The valid entries of a list; undefined when there is none. */
export function normalizeWindowingTerminalTabSnapshots(
  value: unknown,
): WindowingTerminalTabSnapshot[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const snapshots = value.flatMap((entry) => normalizeWindowingTerminalTabSnapshot(entry) ?? []);
  return snapshots.length > 0 ? snapshots : undefined;
}

export function normalizeWindowingTerminalTabSnapshot(
  value: unknown,
): WindowingTerminalTabSnapshot | undefined {
  const given = asRecord(value);
  const id = trimmedText(given.id);
  const title = trimmedText(given.title);
  if (!id || !title || !isPlainObject(given.config)) return undefined;
  const type = trimmedText(asRecord(given.connectionRef).type);
  const entryId = trimmedText(asRecord(given.connectionRef).entryId);
  const runtimeState = RUNTIME_STATES.find((state) => state === given.runtimeState);
  return {
    id,
    title,
    config: toCarriedConfig(given.config, id, title),
    ...(type && { connectionRef: { type, ...(entryId && { entryId }) } }),
    ...(runtimeState && { runtimeState }),
    ...(Number.isFinite(given.lastExitCode) && { lastExitCode: Number(given.lastExitCode) }),
  };
}

function toCarriedConfig(config: PlainObject, id: string, title: string): TabConfig {
  const type = trimmedText(config.type) || 'local';
  const size = { cols: Number(config.cols), rows: Number(config.rows) };
  return { ...withoutSecrets(config), ...outlineConfig({ type, id, title, ...size }) };
}

/** At every depth: a jump host is a whole saved connection, with a proxy and a jump host of its own. */
function withoutSecrets(record: PlainObject): PlainObject {
  return Object.fromEntries(
    Object.entries(record)
      .filter(([field]) => !CREDENTIAL_FIELDS.includes(field))
      .map(([field, value]) => [field, isPlainObject(value) ? withoutSecrets(value) : value]),
  );
}
