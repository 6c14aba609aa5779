/*
 * Reads and changes the lists of the automation catalogue, which live as one block in the
 * settings. Reads go through block(). Changes are described as functions from the old list to the
 * new one, mostly by way of #append, #merge, #update and #remove, and all end in #change, which
 * writes the block back with that one list replaced. Methods differ in how they treat an unknown
 * record: updates throw, deletes answer false, run stamps are dropped and upserts add it.
 */
import type {
  AutomationGroup,
  AutomationScript,
  AutomationTrigger,
  ConfigTemplate,
  DeviceIncident,
  DeviceMemoryEntry,
  Playbook,
  RunStamps,
  ScheduledTask,
  TemplateVersion,
} from '@tovrel/shared/automation/automation.ts';
import { readAutomationBlock } from '@tovrel/shared/automation/readAutomationBlock.ts';
import type { AutomationBlock } from '@tovrel/shared/settings/settings.ts';
import { createRecordId as rid } from '../../util/createRecordId.ts';
import { mapChanged } from '../../util/mapChanged.ts';
import { present } from '../../util/present.ts';
import { changeSettings, type SettingsAccess } from '../settings/SettingsAccess.ts';
import { hasIdOrName, nameKey } from './catalogue/names.ts';
import { type NewPlaybookStep, normalizePlaybookSteps } from './catalogue/normalizePlaybookSteps.ts';

/**
 * The lists that #update accepts, each with the word that its error uses for a record. Device
 * memory is found by host instead, and triggers are changed through #merge.
 */
const RECORD_TITLES = {
  groups: 'group',
  scripts: 'script',
  scheduledTasks: 'scheduled task',
  templates: 'template',
  playbooks: 'playbook',
} as const;

/** Every client receives the catalogue at each of its changes. */
const MAX_REASON_LENGTH = 2000;

type ListName = keyof AutomationBlock;
type ListWithIds = keyof typeof RECORD_TITLES;
type EntryOf<List extends ListName> = Required<AutomationBlock>[List][number];

type New<Entry> = Omit<Entry, 'id'>;
/** Some members of a record; those that it lacks keep their values. */
type Update<Entry> = Partial<Entry> & { id: string };
/**
 * A playbook as callers hand it in: its steps have yet to go through normalizePlaybookSteps.
 */
type PlaybookFields = Omit<Playbook, 'steps'> & { steps: NewPlaybookStep[] };

/** The one service over the automation catalogue. It holds nothing itself: every call reads the settings anew. */
export class AutomationManager {
  readonly #access: SettingsAccess;

  constructor(access: SettingsAccess) {
    this.#access = access;
  }

  block(): AutomationBlock {
    return readAutomationBlock(this.#access.getSettings().automation);
  }

  listGroups(): readonly AutomationGroup[] {
    return this.#list('groups');
  }

  createGroup(name: string, parentId: string | null = null): AutomationGroup {
    return this.#append('groups', { id: rid('grp'), name, parentId });
  }

  updateGroup(group: Update<AutomationGroup>): AutomationGroup {
    return this.#update('groups', group.id, () => group);
  }

  /** Its children move to the top level. */
  deleteGroup(id: string): boolean {
    // Applied to the remaining groups in the same write as the removal, so no stored state has a
    // child that names the deleted parent.
    const orphan = (group: AutomationGroup) => (group.parentId === id ? { ...group, parentId: null } : group);
    return this.#remove('groups', hasId(id), orphan);
  }

  listDeviceMemory(): readonly DeviceMemoryEntry[] {
    return this.#list('deviceMemory');
  }

  getDeviceMemory(host: string): DeviceMemoryEntry | undefined {
    return this.listDeviceMemory().find((entry) => entry.host === host);
  }

  /** The stored incidents stay unless the entry brings some. */
  upsertDeviceMemory(entry: DeviceMemoryEntry): DeviceMemoryEntry {
    // The entry is laid over the stored one, so stored members that it lacks survive. An entry
    // with an empty incident list keeps the stored incidents too: this call cannot clear them.
    const merged = this.#merge(
      'deviceMemory',
      ({ host }) => host === entry.host,
      (stored) => ({
        ...entry,
        incidents: entry.incidents?.length ? entry.incidents : (stored.incidents ?? []),
      }),
    );
    // No entry for this host yet, so it becomes a new one, with an incident list even when none
    // was given.
    return merged ?? this.#append('deviceMemory', { ...entry, incidents: entry.incidents ?? [] });
  }

  addIncident(host: string, given: Omit<DeviceIncident, 'at'> & { at?: string }): DeviceIncident {
    const { at = nowIso(), summary, resolution, ticketId } = given;
    const incident = present({ at, summary, resolution, ticketId });
    const isHost = (entry: DeviceMemoryEntry) => entry.host === host;
    // The new incident goes to the end of the list and the other members stay as they are.
    const merged = this.#merge('deviceMemory', isHost, ({ incidents = [] }) => ({
      incidents: [...incidents, incident],
    }));
    // The first incident of an unknown host creates its memory entry.
    if (!merged) this.#append('deviceMemory', { host, incidents: [incident] });
    return incident;
  }

  deleteDeviceMemory(host: string): boolean {
    return this.#remove('deviceMemory', (entry) => entry.host === host);
  }

  listScripts(): readonly AutomationScript[] {
    return this.#list('scripts');
  }

  createScript(script: New<AutomationScript>): AutomationScript {
    const now = nowIso();
    return this.#append('scripts', { ...script, id: rid('scr'), createdAt: now, updatedAt: now });
  }

  updateScript(script: Update<AutomationScript>): AutomationScript {
    // updatedAt stands after the spread, so the stamp worked out here wins over one that the
    // caller sends along.
    return this.#update('scripts', script.id, ({ updatedAt, createdAt }) => ({
      ...script,
      updatedAt: bumpedAfter(updatedAt ?? createdAt),
    }));
  }

  deleteScript(id: string): boolean {
    return this.#remove('scripts', hasId(id));
  }

  listScheduledTasks(): readonly ScheduledTask[] {
    return this.#list('scheduledTasks');
  }

  createScheduledTask(task: New<ScheduledTask>): ScheduledTask {
    return this.#append('scheduledTasks', { ...task, id: rid('sch') });
  }

  updateScheduledTask(task: Update<ScheduledTask>): ScheduledTask {
    return this.#update('scheduledTasks', task.id, () => task);
  }

  deleteScheduledTask(id: string): boolean {
    return this.#remove('scheduledTasks', hasId(id));
  }

  /** `failure` says why the run has failed, if it has. */
  markScheduledTaskRun(id: string, failure?: string, at = nowIso()): void {
    // Uses #merge and not #update: a task may be deleted while it runs, and stamping it then does
    // nothing instead of throwing.
    this.#merge('scheduledTasks', hasId(id), () => stampsOf(at, failure));
  }

  listTemplates(): readonly ConfigTemplate[] {
    return this.#list('templates');
  }

  createTemplate(template: New<ConfigTemplate>): ConfigTemplate {
    // The members after the spread win, so a new template starts with its own id and no versions,
    // whatever the caller passes.
    return this.#append('templates', { ...template, id: rid('tpl'), versions: [], updatedAt: nowIso() });
  }

  updateTemplate(template: Update<ConfigTemplate>): ConfigTemplate {
    // A template without updatedAt falls back to the time of its newest version, the last in the
    // list.
    return this.#update('templates', template.id, ({ updatedAt, versions }) => ({
      ...template,
      updatedAt: bumpedAfter(updatedAt ?? versions?.at(-1)?.at),
    }));
  }

  deleteTemplate(id: string): boolean {
    return this.#remove('templates', hasId(id));
  }

  saveTemplateVersion(id: string, rendered: string, variables: Record<string, unknown>): TemplateVersion {
    const version = { at: nowIso(), rendered, variables };
    // An unknown id throws here, so a version is returned only when its template was there to take
    // it. The version and updatedAt share one stamp.
    this.#update('templates', id, ({ versions = [] }) => ({
      versions: [...versions, version],
      updatedAt: version.at,
    }));
    return version;
  }

  listPlaybooks(): readonly Playbook[] {
    return this.#list('playbooks');
  }

  getPlaybook(idOrName: string): Playbook | undefined {
    // A reference that names nothing must not find a playbook that has no name yet.
    if (!idOrName.trim()) return undefined;
    const playbooks = this.listPlaybooks();
    const isExactly = ({ id, name }: Playbook) => id === idOrName || name === idOrName;
    // Exact matches are tried over the whole list first. Otherwise a looser match on an earlier
    // playbook could hide the one that was named exactly.
    return playbooks.find(isExactly) ?? playbooks.find(hasIdOrName(idOrName));
  }

  createPlaybook(playbook: New<PlaybookFields>): Playbook {
    // The trimmed name is the one stored, and a name of mere spaces counts as missing.
    const name = playbook.name?.trim();
    if (!name) throw new Error('Playbook name is required');
    // Done before the append, so that an error from the steps leaves the catalogue untouched.
    const steps = normalizePlaybookSteps(playbook.steps);
    const now = nowIso();
    return this.#append('playbooks', {
      ...playbook,
      name,
      steps,
      id: rid('pb'),
      createdAt: now,
      updatedAt: now,
    });
  }

  updatePlaybook(playbook: Update<PlaybookFields>): Playbook {
    // An update without steps skips the normalizing and leaves undefined there, which present()
    // gets to see in #merge before the stored record is overlaid.
    return this.#update('playbooks', playbook.id, ({ updatedAt, createdAt }) => ({
      ...playbook,
      steps: playbook.steps && normalizePlaybookSteps(playbook.steps),
      updatedAt: bumpedAfter(updatedAt ?? createdAt),
    }));
  }

  deletePlaybook(id: string): boolean {
    return this.#remove('playbooks', hasId(id));
  }

  markPlaybookRun(id: string, failure?: string, at = nowIso()): void {
    // As with scheduled tasks, a playbook deleted during its run is passed over silently.
    this.#merge('playbooks', hasId(id), () => stampsOf(at, failure));
  }

  listTriggers(): readonly AutomationTrigger[] {
    return this.#list('triggers');
  }

  /** Changes the trigger with the entry's id, else the one with its name, which keeps its own id; else adds it. */
  upsertTrigger(entry: AutomationTrigger): AutomationTrigger {
    // An id match goes before a name match. With a stored trigger of id "a" and name "x", an entry
    // of id "b" and name "x" changes "a"; if "b" is stored as well, "b" is changed instead.
    const isSame = this.listTriggers().some(hasId(entry.id))
      ? hasId(entry.id)
      : ({ name }: AutomationTrigger) => nameKey(name) === nameKey(entry.name);
    // The stored id is put back after the spread, which matters when the match was by name:
    // references to the old id keep working.
    return this.#merge('triggers', isSame, ({ id }) => ({ ...entry, id })) ?? this.#append('triggers', entry);
  }

  deleteTrigger(idOrName: string): boolean {
    return this.#remove('triggers', hasIdOrName(idOrName));
  }

  setTriggerEnabled(idOrName: string, enabled: boolean): boolean {
    // True means that the trigger was found, not that its state differed from before.
    return this.#merge('triggers', hasIdOrName(idOrName), () => ({ enabled })) !== undefined;
  }

  /** Takes over when and how often the stored ones among the triggers have fired. */
  markTriggersFired(fired: readonly AutomationTrigger[]): void {
    this.#change('triggers', (stored) =>
      mapChanged(stored, (trigger) => {
        // A trigger that is not among the fired ones is compared with itself and so stays as it
        // is. Only these two members are taken over, so edits made to the stored trigger meanwhile
        // are kept.
        const { fireCount, lastFiredAt } = fired.find(hasId(trigger.id)) ?? trigger;
        return lastFiredAt === trigger.lastFiredAt ? trigger : { ...trigger, fireCount, lastFiredAt };
      }),
    );
  }

  #list<List extends ListName>(list: List): EntryOf<List>[] {
    return this.block()[list] ?? [];
  }

  #append<List extends ListName>(list: List, entry: EntryOf<List>): EntryOf<List> {
    // The caller gets the very object that goes into the list, after present() has been applied.
    const stored = present(entry) as EntryOf<List>;
    this.#change(list, (entries) => [...entries, stored]);
    return stored;
  }

  /** Changes the first record that matches; without one it writes nothing. */
  #merge<List extends ListName>(
    list: List,
    matches: (entry: EntryOf<List>) => boolean,
    change: (stored: EntryOf<List>) => Partial<EntryOf<List>>,
  ): EntryOf<List> | undefined {
    let merged: EntryOf<List> | undefined;
    this.#change(list, (entries) => {
      // Without a match the index is -1, the lookup gives undefined, and handing the same array
      // back means no write and an undefined result.
      const index = entries.findIndex(matches);
      const stored = entries[index];
      if (!stored) return entries;
      // The change is laid over the stored record, so its members win and the others stay. Callers
      // that must keep the stored id either match by it or put it back themselves.
      merged = { ...stored, ...present(change(stored)) };
      return entries.with(index, merged);
    });
    return merged;
  }

  #update<List extends ListWithIds>(
    list: List,
    id: string,
    change: (stored: EntryOf<List>) => Partial<EntryOf<List>>,
  ): EntryOf<List> {
    const updated = this.#merge(list, hasId(id), change);
    // The one place where a missing record becomes an error; #merge alone reports it as undefined.
    if (!updated) throw new Error(`No ${RECORD_TITLES[list]} with id "${id}"`);
    return updated;
  }

  #remove<List extends ListName>(
    list: List,
    matches: (entry: EntryOf<List>) => boolean,
    changeOther = (entry: EntryOf<List>) => entry,
  ): boolean {
    let isFound = false;
    this.#change(list, (entries) => {
      isFound = entries.some(matches);
      // filter and map build new arrays, which #change would take for a change, so the old array
      // is returned when nothing matches. All matching entries go, not just the first, and
      // changeOther sees the ones that remain.
      return isFound ? entries.filter((entry) => !matches(entry)).map(changeOther) : entries;
    });
    return isFound;
  }

  /** The same entries back write nothing. */
  #change<List extends ListName>(
    list: List,
    change: (entries: readonly EntryOf<List>[]) => readonly EntryOf<List>[],
  ): void {
    changeSettings(this.#access, ({ automation }) => {
      // The block is read from the settings handed to this callback, not from an earlier read, so
      // the change builds on what is stored at that point. The other lists are written back as
      // read.
      const block = readAutomationBlock(automation);
      const entries = block[list] ?? [];
      const changed = change(entries);
      // Compares the arrays by identity, not by content: a change function must return its
      // argument itself to prevent a write.
      return changed === entries ? undefined : { automation: { ...block, [list]: changed } };
    });
  }
}

function hasId(id: string): (entry: { id: string }) => boolean {
  return (entry) => entry.id === id;
}

function stampsOf(at: string, failure: string | undefined): RunStamps {
  // An empty failure text still marks the run as failed, since only undefined means success.
  // Longer reasons are cut to their first 2000 characters.
  const reason = failure?.slice(0, MAX_REASON_LENGTH);
  // lastFailure is left out after a success, so merging these stamps keeps the previous failure on
  // the record: lastRunOk can be true beside an older lastFailure.
  return {
    lastRunAt: at,
    lastRunOk: reason === undefined,
    ...(reason !== undefined && { lastFailure: { at, reason } }),
  };
}

function nowIso(): string {
  return new Date().toISOString();
}

/** Strictly later than the stamp that it replaces, even when the clock stands still or runs back. */
function bumpedAfter(previous = ''): string {
  // With a previous stamp at 5000 ms and a clock at 4000, the result is 5001. An absent or
  // unreadable stamp parses to NaN, counts as 0, and the clock decides.
  return new Date(Math.max(Date.now(), (Date.parse(previous) || 0) + 1)).toISOString();
}
