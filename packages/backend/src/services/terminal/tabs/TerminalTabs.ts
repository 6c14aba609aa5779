/*
 * Takes a tab from the request to its removal. Creating one waits for a pending start of the same
 * id, then either updates the open tab or spawns a session, builds the tab around it and adds it
 * to the shared list; restoring sends stored configurations down the same path. A size asked for
 * before the tab exists is kept until it opens. Closing ends the backend's session first and then
 * takes apart what belongs to the tab. The list is told of changes so that it can save them.
 */
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { resolveUniqueTerminalTitle } from '@tovrel/shared/terminals/terminalTitles.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { BANNER_SIZE, bannerAbove } from '../banner.ts';
import type { OutputFeeds } from '../output/OutputFeeds.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import { completeSshAuthMethod } from '../terminalConnectionSupport.ts';
import { buildTab } from './buildTab.ts';
import type { TabList } from './TabList.ts';
import type { TabSessions } from './TabSessions.ts';
import type { TerminalTab } from './TerminalTab.ts';
import {
  normalizeTerminalConfigForRuntime,
  normalizeTerminalResizeTarget,
  type TerminalSize,
} from './terminalRuntimeConfig.ts';

const BANNER_DELAY_MS = 500;

export interface RestoreResult {
  restored: string[];
  failed: { id: string; reason: string }[];
}

export interface RestoreOptions {
  /** So many local shells are waited for. Further local tabs are listed as initializing, and get theirs later. */
  shellsAtOnce?: number;
}

interface OpenOptions {
  belongsToRun?: boolean;
  isRestored?: boolean;
  startsLater?: boolean;
}

/** Opens, restores, changes and closes tabs. */
export class TerminalTabs {
  /** Tab id to the selection that a window last reported. */
  readonly selections = new Map<string, string>();
  readonly #backends: ReadonlyMap<string, TerminalBackend>;
  readonly #list: TabList;
  readonly #sessions: TabSessions;
  readonly #events: TerminalEvents;
  readonly #feeds: OutputFeeds;
  /** Titles of tabs that are being opened. */
  readonly #reservedTitles = new Map<string, string>();
  /** Sizes asked for before the tab was there. */
  readonly #requestedSizes = new Map<string, TerminalSize>();
  /** The local tab that greets the user. */
  #primaryLocalId: string | undefined;

  constructor(
    backends: ReadonlyMap<string, TerminalBackend>,
    list: TabList,
    sessions: TabSessions,
    events: TerminalEvents,
    feeds: OutputFeeds,
  ) {
    this.#backends = backends;
    this.#list = list;
    this.#sessions = sessions;
    this.#events = events;
    this.#feeds = feeds;
  }

  /** Opens a tab, or applies the configuration to the tab that has its id. */
  async create(requested: TerminalConfig, options: OpenOptions = {}): Promise<TerminalRecord> {
    const { id } = requested;
    // Asked again after each wait, since another caller may have begun a new start for this id in
    // the meantime.
    while (this.#sessions.pendingStart(id)) await this.#sessions.pendingStart(id);
    const config = normalizeTerminalConfigForRuntime(requested);
    // Looked up only after the waiting, so that a tab which has just been opened is updated and
    // not opened twice.
    const existing = this.#list.get(id);
    return existing
      ? this.#update(existing, config)
      : this.#sessions.alone(id, () => this.#open(config, options));
  }

  /**
   * A configuration of another type leaves the tab as it is; the caller gets the unchanged record.
   */
  #update(tab: TerminalTab, incoming: TerminalConfig): TerminalRecord {
    const { record } = tab;
    if (incoming.type === record.type) {
      const { cols, rows } = record;
      const title = this.#uniqueTitle(incoming.title, record.id);
      // Both are of one type, which the spread cannot tell.
      tab.config = completeSshAuthMethod({ ...tab.config, ...incoming, title } as TerminalConfig);
      record.title = title;
      setSize(tab, incoming);
      // The record already has the new size here, hence the comparison with the values taken
      // before. The backend hears only of a real change.
      if (record.cols !== cols || record.rows !== rows) {
        tab.backend.resize(record.ptyId, record.cols, record.rows);
      }
    }
    this.#list.persistence.schedule();
    this.#list.refreshMetadata(tab);
    return record;
  }

  async #open(
    requested: TerminalConfig,
    { belongsToRun = false, isRestored = false, startsLater }: OpenOptions,
  ): Promise<TerminalRecord> {
    const { id, type } = requested;
    const backend = this.#backends.get(type);
    if (!backend) throw new Error(`No backend found for connection type: ${type}`);

    const title = this.#uniqueTitle(requested.title, id);
    // The tab joins the list only after the spawn, so a tab opened during that wait could
    // otherwise choose the same title.
    this.#reservedTitles.set(id, title);
    // The size asked for is spread last and wins: a configuration of 80 by 24 with an earlier
    // request for 100 by 40 is spawned at 100 by 40.
    const config = completeSshAuthMethod({ ...requested, title, ...this.#takeRequestedSize(id) });
    let ptyId: string;
    try {
      // A tab that starts later has no session yet, and its own id stands in as the ptyId.
      ptyId = startsLater ? id : await backend.spawn(config, { returnsByItself: isRestored });
    } finally {
      // Also frees the title when the spawn fails. After a success nothing is awaited before the
      // tab is in the list, so no other tab can take the title in between.
      this.#reservedTitles.delete(id);
    }

    const tab = buildTab(config, backend, ptyId, this.#list, this.#events);
    tab.belongsToRun = belongsToRun;
    tab.commands.chats.isTabRestored = isRestored;
    this.#list.add(tab);
    if (startsLater) this.#sessions.startLater(tab);
    else this.#sessions.attach(tab);
    // A resize that arrived during the spawn found no tab and was only noted. Now that the tab is
    // listed, it can go the normal way.
    const lateSize = this.#takeRequestedSize(id);
    if (lateSize) this.resize(id, lateSize.cols, lateSize.rows);
    if (!belongsToRun) this.#greet(tab);
    this.#list.announceAndSave();
    this.#events.created.notify(id);
    return tab.record;
  }

  /**
   * Reading removes the entry, so a size is applied once. Without one the result is undefined,
   * which adds nothing when spread.
   */
  #takeRequestedSize(id: string): TerminalSize | undefined {
    const size = this.#requestedSizes.get(id);
    this.#requestedSizes.delete(id);
    return size;
  }

  /**
   * The tab's own title is left out on both sides, or an update that keeps the title would collide
   * with itself.
   */
  #uniqueTitle(title: string, id: string): string {
    const others = this.#list.all().flatMap(({ record }) => (record.id === id ? [] : [record.title]));
    const reserved = [...this.#reservedTitles].flatMap(([owner, owned]) => (owner === id ? [] : [owned]));
    return resolveUniqueTerminalTitle(title, [...others, ...reserved]);
  }

  /** The first local tab shows a banner, once no command's output is in its way. */
  #greet(tab: TerminalTab): void {
    // The place is taken before anything is shown, so later local tabs get no banner even if this
    // one ends up without it.
    if (tab.record.type !== 'local' || this.#primaryLocalId !== undefined) return;
    this.#primaryLocalId = tab.record.id;
    const show = () => {
      const { cols, rows } = tab.record;
      // Checked on each attempt, as the tab may have been closed or resized while waiting. Each of
      // these returns gives up for good.
      if (!this.#list.isOpen(tab) || cols < BANNER_SIZE.cols || rows < BANNER_SIZE.rows) return;
      // It would come between a line and its output.
      if (tab.commands.shell.line.inputs > 0) return;
      // Both place text by the rows that they have counted.
      if (tab.record.remoteOs === 'windows' || tab.commands.shell.state.language === 'powershell') return;
      // A running command is asked about again after the delay, and a screen that lags behind
      // calls back after its writes. Only a current screen has a cursor column that the banner can
      // be placed by.
      if (tab.commands.active) setTimeout(show, BANNER_DELAY_MS).unref();
      else if (!tab.screen.isCurrent) tab.screen.afterWrites(show);
      else tab.output.display(bannerAbove(tab.screen.cursorColumn));
    };
    setTimeout(show, BANNER_DELAY_MS).unref();
  }

  /** Opens the tabs of the last run; what cannot be opened is reported and not kept. */
  async restore({ shellsAtOnce = Number.POSITIVE_INFINITY }: RestoreOptions = {}): Promise<RestoreResult> {
    const result: RestoreResult = { restored: [], failed: [] };
    let shells = 0;
    await this.#list.persistence.restore(async ({ id, config }) => {
      try {
        const isLocal = config.type === 'local';
        await this.create(config, { isRestored: true, startsLater: isLocal && shells >= shellsAtOnce });
        // Counted after the tab has opened, so a failed one uses up no place. With shellsAtOnce at
        // 2, a local tab that comes after two opened ones starts later; other types are not held
        // back.
        if (isLocal) shells++;
        result.restored.push(id);
      } catch (error) {
        // Caught for each tab, so that one failure does not keep the others from opening.
        result.failed.push({ id, reason: messageOf(error) });
      }
    });
    return result;
  }

  setTitle(terminalId: string, title: string): void {
    const tab = this.#list.get(terminalId);
    if (!tab || !title.trim()) return;
    tab.record.title = title.trim();
    tab.config = { ...tab.config, title: tab.record.title };
    this.#list.announceAndSave();
  }

  resize(terminalId: string, cols: number, rows: number): void {
    const size = normalizeTerminalResizeTarget(cols, rows);
    if (!size) return;
    const tab = this.#list.get(terminalId);
    if (!tab) {
      // Kept until the tab opens or the id is killed; a newer request replaces an older one.
      this.#requestedSizes.set(terminalId, size);
      return;
    }
    // Has to be compared before setSize overwrites the record. The backend is told in either case,
    // the feeds and windows only of a change.
    const isNew = size.cols !== tab.record.cols || size.rows !== tab.record.rows;
    setSize(tab, size);
    tab.backend.resize(tab.record.ptyId, size.cols, size.rows);
    if (!isNew) return;
    this.#feeds.resize(terminalId, size);
    this.#events.send('terminal:resized', { terminalId, ...size });
  }

  kill(terminalId: string): void {
    // Otherwise a later tab with the same id would open at a size meant for this one.
    this.#requestedSizes.delete(terminalId);
    this.#sessions.cancelReconnect(terminalId);
    const tab = this.#list.get(terminalId);
    if (tab) this.#close(tab);
    this.#list.announceAndSave();
  }

  #close(tab: TerminalTab): void {
    const { id, ptyId } = tab.record;
    tab.input.discard();
    // Raised only around the backend's kill and lowered even if that throws. In that case the
    // steps below are skipped and the tab stays in the list.
    tab.isClosing = true;
    try {
      tab.backend.kill(ptyId);
    } finally {
      tab.isClosing = false;
    }
    // Flushed while the feeds still have the tab's log and secrets, as both are dropped next.
    tab.output.flush();
    this.#feeds.endLog(id);
    this.#feeds.forgetSecrets(id);
    this.#list.remove(tab);
    this.selections.delete(id);
    tab.commands.dispose();
    tab.output.dispose();
    if (this.#primaryLocalId === id) {
      // The closed tab has left the list, so it cannot be found here. Another local tab takes over
      // without a banner; if there is none, the next one opened is greeted.
      this.#primaryLocalId = this.#list.all().find(({ record }) => record.type === 'local')?.record.id;
    }
    this.#events.closed.notify(id);
  }
}

/**
 * Keeps record, configuration and screen at one size. The backend is not told; that is left to the
 * callers.
 */
function setSize(tab: TerminalTab, { cols, rows }: TerminalSize): void {
  tab.record.cols = cols;
  tab.record.rows = rows;
  tab.config = { ...tab.config, cols, rows };
  tab.screen.resize({ cols, rows });
}
