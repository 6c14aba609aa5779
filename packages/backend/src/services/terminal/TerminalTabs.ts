/*
 * Keeps the open tabs in one map and drives each from its first session through restarts and
 * reconnects to its closing. `create` either applies a configuration to a tab that is already
 * there or spawns a session and builds the tab around it, and `#attachSession` then connects the
 * backend's output and exit callbacks. Output flows through `#receive` to the feeds, the metadata
 * and the tab's output, while an exit goes to `#sessionEnded`, which restarts a local shell,
 * schedules a reconnect for SSH or leaves the tab exited. Since starts are asynchronous and exits
 * may come late, callbacks check that their tab is still the listed one and that their session is
 * still its current one. Changes are announced as the whole tab list and saved through a scheduled
 * write.
 */
import type { TerminalConfig } from '@tovrel/shared/connectionConfigs.ts';
import { resolveTerminalConnectionCapabilities } from '@tovrel/shared/terminalConnections.ts';
import type { RenderableTerminal, TerminalRecord, TerminalRuntimeState } from '@tovrel/shared/terminals.ts';
import { AutoReconnect } from './AutoReconnect.ts';
import { BANNER } from './banner.ts';
import { makeRingBuffer } from './ChunkedRingBuffer.ts';
import type { TabStateStorage } from './collaborators.ts';
import { HeadlessScreen } from './HeadlessScreen.ts';
import type { OutputFeeds } from './OutputFeeds.ts';
import { stripReadyMarker } from './shellIntegrationMarkers.ts';
import { TabCommands } from './TabCommands.ts';
import { TabInput } from './TabInput.ts';
import { TabMetadata } from './TabMetadata.ts';
import { TabOutput } from './TabOutput.ts';
import { TabStatePersistence } from './TabStatePersistence.ts';
import type { TerminalBackend } from './TerminalBackend.ts';
import type { TerminalEvents } from './TerminalEvents.ts';
import type { TabSession, TerminalTab } from './TerminalTab.ts';
import { isReconnectable } from './tabReadiness.ts';
import { completeSshAuthMethod } from './terminalConnectionSupport.ts';
import {
  normalizeTerminalConfigForRuntime,
  normalizeTerminalResizeTarget,
  resolveUniqueTerminalTitle,
  type TerminalSize,
} from './terminalRuntimeConfig.ts';

/** The output of a tab that stays readable, in UTF-16 code units. */
const MAX_BUFFER_SIZE = 200_000;

/**
 * In milliseconds; both the wait before the first try and the interval between tries while a
 * command is active.
 */
const BANNER_DELAY_MS = 500;
const MAX_RECONNECT_ATTEMPTS = 10;

/** A local shell that lives shorter than this has ended on its own accord rather than on its user's. */
const QUICK_END_MS = 3000;
/** After so many quick ends in a row the shell is not started again. */
const MAX_QUICK_ENDS = 5;
/** The pause before the restart after a second quick end; it doubles with each further one. */
const QUICK_END_PAUSE_MS = 250;

/**
 * A tab that `restore` tried is in one of the two lists: `failed` carries the message of the error
 * that `create` threw.
 */
export interface RestoreResult {
  restored: string[];
  failed: { id: string; reason: string }[];
}

/** Opens, restores, reopens and closes tabs, and keeps the list of them. */
export class TerminalTabs {
  /** Tab id to the selection that a window last reported. */
  readonly selections = new Map<string, string>();
  readonly #backends: ReadonlyMap<string, TerminalBackend>;
  readonly #events: TerminalEvents;
  readonly #feeds: OutputFeeds;
  readonly #persistence: TabStatePersistence;
  readonly #metadata: TabMetadata;
  readonly #reconnects = new AutoReconnect({ maxAttempts: MAX_RECONNECT_ATTEMPTS });
  /**
   * Insertion order is the tab order, so a tab that is closed and opened again under its id moves
   * to the end.
   */
  readonly #tabs = new Map<string, TerminalTab>();
  /** Sessions that are being started, by tab id; a second one under the same id has to wait. */
  readonly #spawning = new Map<string, Promise<void>>();
  /** Titles of tabs that are being opened. */
  readonly #reservedTitles = new Map<string, string>();
  /** Sizes asked for before the tab was there. */
  readonly #requestedSizes = new Map<string, TerminalSize>();
  /** The local tab that greets the user. */
  #primaryLocalId: string | undefined;

  constructor(
    backends: ReadonlyMap<string, TerminalBackend>,
    events: TerminalEvents,
    feeds: OutputFeeds,
    store: TabStateStorage | undefined,
  ) {
    this.#backends = backends;
    this.#events = events;
    this.#feeds = feeds;
    // The callback reads the live tabs whenever it is called. What is saved is `config`, not the
    // record, so a change of title or size has to reach both.
    this.#persistence = new TabStatePersistence(store, () =>
      this.all().map(({ record, config }) => ({ id: record.id, config })),
    );
    this.#metadata = new TabMetadata(
      (tab) => this.#isOpen(tab),
      () => this.#announce(),
    );
  }

  // The list

  all(): TerminalTab[] {
    // A copy, so a caller may close tabs while going through it.
    return [...this.#tabs.values()];
  }

  get(terminalId: string): TerminalTab | undefined {
    return this.#tabs.get(terminalId);
  }

  getOrThrow(terminalId: string): TerminalTab {
    const tab = this.#tabs.get(terminalId);
    if (!tab) throw new Error(`Terminal ${terminalId} not found`);
    return tab;
  }

  /** Every tab as clients see it; fields without a value are absent. */
  renderable(): RenderableTerminal[] {
    return this.all().map(({ record }) => renderableTerminal(record));
  }

  /**
   * Compares the object and not just the id, because a new tab may have taken the id of a closed
   * one. Whatever runs after an await or a timer asks this before it touches the tab.
   */
  #isOpen(tab: TerminalTab): boolean {
    return this.#tabs.get(tab.record.id) === tab;
  }

  #announce(): void {
    this.#events.send('terminal:tabs', { terminals: this.renderable() });
  }

  #announceAndSave(): void {
    this.#announce();
    this.#persistence.schedule();
  }

  flush(): void {
    this.#persistence.flush();
  }

  refreshMetadata(tab: TerminalTab): void {
    if (this.#metadata.refresh(tab)) this.#announce();
  }

  /**
   * A blank title is ignored. Unlike `create`, this does not make the title unique.
   */
  setTitle(terminalId: string, title: string): void {
    const tab = this.#tabs.get(terminalId);
    if (!tab || !title.trim()) return;
    tab.record.title = title.trim();
    tab.config = { ...tab.config, title: tab.record.title };
    this.#announceAndSave();
  }

  /**
   * A size for a tab that is not there yet is kept, the last one winning, until `#open` takes it.
   */
  resize(terminalId: string, cols: number, rows: number): void {
    const size = normalizeTerminalResizeTarget(cols, rows);
    if (!size) return;
    const tab = this.#tabs.get(terminalId);
    if (!tab) {
      this.#requestedSizes.set(terminalId, size);
      return;
    }
    setSize(tab, size);
    tab.backend.resize(tab.record.ptyId, size.cols, size.rows);
  }

  // Opening

  async create(requested: TerminalConfig): Promise<TerminalRecord> {
    const { id } = requested;
    // A loop, because several callers may wait for one start. If that start fails, the first
    // waiter begins its own, and the next finds a new entry and waits again. No await may come
    // between this check and the entry made in `#alone`, or two sessions could start under one id.
    while (!this.#tabs.has(id) && this.#spawning.has(id)) await this.#spawning.get(id);
    const config = completeSshAuthMethod(normalizeTerminalConfigForRuntime(requested));
    const existing = this.#tabs.get(id);
    return existing ? this.#update(existing, config) : this.#alone(id, () => this.#open(config));
  }

  /**
   * The running session is kept: changed connection fields count only when `#startSession` next
   * spawns from `tab.config`. Fields that the incoming configuration lacks keep their old values,
   * and a configuration of another type is not applied at all.
   */
  #update(tab: TerminalTab, incoming: TerminalConfig): TerminalRecord {
    const { record } = tab;
    if (incoming.type === record.type) {
      const { cols, rows } = record;
      const title = this.#uniqueTitle(incoming.title, record.id);
      // Both are of one type, which the spread cannot tell.
      tab.config = { ...tab.config, ...incoming, title } as TerminalConfig;
      record.title = title;
      setSize(tab, incoming);
      // `setSize` has just overwritten the record, hence the copies taken before it; the backend
      // hears only of a real change.
      if (record.cols !== cols || record.rows !== rows) {
        tab.backend.resize(record.ptyId, record.cols, record.rows);
      }
    }
    this.#persistence.schedule();
    this.refreshMetadata(tab);
    return record;
  }

  async #open(requested: TerminalConfig): Promise<TerminalRecord> {
    const { id, type } = requested;
    const backend = this.#backends.get(type);
    if (!backend) throw new Error(`No backend found for connection type: ${type}`);

    const title = this.#uniqueTitle(requested.title, id);
    // Holds the title while the spawn is awaited, so that a tab opened meanwhile gets a different
    // one. After the release nothing is awaited until the tab is in the map, which leaves no gap.
    this.#reservedTitles.set(id, title);
    // A size that a window has asked for wins over the configured one.
    const config = { ...requested, title, ...this.#takeRequestedSize(id) };
    let ptyId: string;
    try {
      ptyId = await backend.spawn(config);
    } finally {
      this.#reservedTitles.delete(id);
    }

    const tab = this.#buildTab(config, backend, ptyId);
    this.#tabs.set(id, tab);
    // Sizes that arrived during the spawn were only noted, since the tab was not listed; now
    // `resize` finds it.
    const lateSize = this.#takeRequestedSize(id);
    if (lateSize) this.resize(id, lateSize.cols, lateSize.rows);
    // The tab must be listed before this, because an exit of an unlisted tab is taken for that of
    // a closed one.
    this.#attachSession(tab);
    this.#greet(tab);
    this.#announceAndSave();
    this.#events.created.notify(id);
    return tab.record;
  }

  #buildTab(config: TerminalConfig, backend: TerminalBackend, ptyId: string): TerminalTab {
    const record: TerminalRecord = {
      id: config.id,
      ptyId,
      title: config.title,
      cols: config.cols,
      rows: config.rows,
      type: config.type,
      capabilities: resolveTerminalConnectionCapabilities(config),
      isInitializing: false,
      runtimeState: 'ready',
    };
    // Reads `record.ptyId` at the time of the call, so after a restart it pauses the new session
    // and not the old one.
    const screen = new HeadlessScreen(config, (isBacklogged) => {
      backend.setOutputPaused?.(record.ptyId, isBacklogged);
    });
    const ring = makeRingBuffer(MAX_BUFFER_SIZE);
    // The callbacks name `tab` and `output`, which are declared further down; calling one during
    // this construction would throw.
    const commands = new TabCommands(
      record,
      backend,
      screen,
      ring,
      () => this.refreshMetadata(tab),
      (text) => output.display(text),
    );
    const output = new TabOutput(record, screen, ring, commands, this.#events);
    const input = new TabInput(record, backend, screen, this.#events);
    const tab: TerminalTab = {
      record,
      config,
      backend,
      screen,
      commands,
      output,
      input,
      isClosing: false,
      quickEnds: 0,
    };
    setState(tab, startState(tab));
    return tab;
  }

  #takeRequestedSize(id: string): TerminalSize | undefined {
    const size = this.#requestedSizes.get(id);
    this.#requestedSizes.delete(id);
    return size;
  }

  /**
   * The tab's own title is left out, so updating a tab with an unchanged title does not make it
   * collide with itself.
   */
  #uniqueTitle(title: string, id: string): string {
    const others = this.all().flatMap(({ record }) => (record.id === id ? [] : [record.title]));
    const reserved = [...this.#reservedTitles].flatMap(([owner, owned]) => (owner === id ? [] : [owned]));
    return resolveUniqueTerminalTitle(title, [...others, ...reserved]);
  }

  /** The first local tab shows a banner, once no command's output is in its way. */
  #greet(tab: TerminalTab): void {
    // When the greeted tab closes, `#close` passes its role to another local tab without a banner.
    // A new banner therefore appears only after no local tab was left.
    if (tab.record.type !== 'local' || this.#primaryLocalId !== undefined) return;
    this.#primaryLocalId = tab.record.id;
    const show = () => {
      if (!this.#isOpen(tab)) return;
      if (tab.commands.active) setTimeout(show, BANNER_DELAY_MS).unref();
      else tab.output.display(BANNER);
    };
    // `unref` keeps a waiting banner from holding the process open.
    setTimeout(show, BANNER_DELAY_MS).unref();
  }

  async restore(): Promise<RestoreResult> {
    const result: RestoreResult = { restored: [], failed: [] };
    // Errors are caught for each tab, so one that cannot be opened does not stop the others.
    await this.#persistence.restore(async ({ id, config }) => {
      try {
        await this.create(config);
        result.restored.push(id);
      } catch (error) {
        result.failed.push({ id, reason: error instanceof Error ? error.message : String(error) });
      }
    });
    return result;
  }

  // Sessions

  /** Lets no second session start under an id before the first one's fate is known. */
  async #alone<T>(id: string, spawn: () => Promise<T>): Promise<T> {
    // `spawn` runs up to its first await before the entry is made. Those who wait get `settled`,
    // which never rejects: they learn that the start is over, while its error goes to the caller
    // who asked for it.
    const running = spawn();
    const settled = running.then(
      () => {},
      () => {},
    );
    this.#spawning.set(id, settled);
    try {
      return await running;
    } finally {
      // A later start may have replaced the entry, which then must stay.
      if (this.#spawning.get(id) === settled) this.#spawning.delete(id);
    }
  }

  /** Runs in the turn in which `spawn` answered, before the session can report anything. */
  #attachSession(tab: TerminalTab): void {
    const { backend, record } = tab;
    // This object identifies the session. The callbacks below compare it with `tab.session`, so
    // output and exits of a replaced session are dropped.
    const session: TabSession = { startedAtMs: performance.now() };
    tab.session = session;
    // The screen may have become backlogged under the previous session, and the new one has not
    // been told to pause.
    if (tab.screen.isBacklogged) backend.setOutputPaused?.(record.ptyId, true);
    tab.commands.sessionStarted();
    backend.onData(record.ptyId, (data) => {
      if (tab.session === session) this.#receive(tab, data);
    });
    backend.onExit(record.ptyId, (code) => this.#sessionEnded(tab, session, code));
    tab.input.release();
    this.#metadata.refresh(tab);
  }

  #receive(tab: TerminalTab, data: string): void {
    const text = stripReadyMarker(data);
    if (text) this.#feeds.add(tab.record, text);
    // Readiness is checked even when stripping the marker has left no text.
    const hasNewState = tab.record.isInitializing && this.#learnReadiness(tab);
    // `refresh` stands first so that it runs on every chunk, whatever the state did.
    if (this.#metadata.refresh(tab) || hasNewState) this.#announce();
    tab.output.receive(text);
  }

  /**
   * Answers whether the tab has left its initialising state. Outside SSH the first output is proof
   * enough; an SSH tab goes by what its backend reports and keeps waiting while that is neither
   * ready nor failed.
   */
  #learnReadiness(tab: TerminalTab): boolean {
    const { record, backend } = tab;
    const state = record.type === 'ssh' ? backend.getInitializationState?.(record.ptyId) : 'ready';
    if (state === 'ready') {
      setState(tab, 'ready');
      this.#reconnects.clear(record.id);
      tab.input.release();
    } else if (state === 'failed') {
      setState(tab, 'exited', -1);
      tab.input.discard();
    }
    return !record.isInitializing;
  }

  #sessionEnded(tab: TerminalTab, session: TabSession, code: number): void {
    const { record } = tab;
    if (!this.#isOpen(tab)) {
      // A closed local tab's shell reports its end late. A new tab may have the id by then, and has not ended.
      if (!this.#tabs.has(record.id)) this.#announceExit(record.id, code);
      return;
    }
    // `reconnect` and `#restart` clear `tab.session`, so a late exit of the old session ends here.
    if (tab.session !== session) return;
    // The record gets -1 for a code that is not an integer; the exit event below still carries the
    // code as it came.
    const exitCode = Number.isInteger(code) ? code : -1;
    this.#feeds.endLog(record.id);
    tab.commands.sessionEnded(exitCode);
    this.#requestedSizes.delete(record.id);
    // `isClosing` is set while `#close` kills the session, so an exit reported during that call
    // does not start a new shell.
    if (record.type === 'local' && !tab.isClosing && this.#restart(tab, session, exitCode)) return;
    setState(tab, 'exited', exitCode);
    tab.input.discard();
    // Comes before the announcement, so that the list sent with the exit already shows the planned
    // reconnect.
    if (record.type === 'ssh' && !tab.isClosing) this.#scheduleReconnect(tab);
    this.#announceExit(record.id, code);
  }

  #announceExit(terminalId: string, code: number): void {
    this.#events.send('terminal:exit', { terminalId, code });
    this.#announceAndSave();
  }

  /** Starts the tab's next shell; answers false when its shells keep ending right after their start. */
  #restart(tab: TerminalTab, session: TabSession, exitCode: number): boolean {
    // With ends that are all quick, the first restart is immediate, the next three wait 250, 500
    // and 1000 ms, and the fifth end answers false. A session that lasted 3000 ms or longer sets
    // the count back to 0.
    const isQuickEnd = performance.now() - session.startedAtMs < QUICK_END_MS;
    tab.quickEnds = isQuickEnd ? tab.quickEnds + 1 : 0;
    if (tab.quickEnds >= MAX_QUICK_ENDS) return false;
    tab.session = undefined;
    // Input is held until `#attachSession` releases it to the next shell.
    tab.input.pause();
    setState(tab, startState(tab));
    this.#announce();

    const start = () => {
      // The tab may have been closed during the pause.
      if (!this.#isOpen(tab)) return;
      this.#startSession(tab).catch(() => {
        if (!this.#isOpen(tab)) return;
        setState(tab, 'exited', exitCode);
        this.#announceAndSave();
      });
    };
    if (tab.quickEnds < 2) start();
    else setTimeout(start, QUICK_END_PAUSE_MS * 2 ** (tab.quickEnds - 2));
    return true;
  }

  /** Starts a new session in an open tab, under the old output and with the old offsets. */
  async #startSession(tab: TerminalTab): Promise<void> {
    const { record, backend } = tab;
    const { cols, rows } = record;
    await this.#alone(record.id, async () => {
      const ptyId = await backend.spawn(normalizeTerminalConfigForRuntime(tab.config));
      // The tab was closed while its session was starting; nobody else knows this `ptyId`, so it
      // has to be killed here.
      if (!this.#isOpen(tab)) {
        backend.kill(ptyId);
        throw new Error(`Terminal ${record.id} not found`);
      }
      record.ptyId = ptyId;
      // A resize during the spawn went to the old `ptyId`, so the new session is brought to the
      // present size.
      if (record.cols !== cols || record.rows !== rows) backend.resize(ptyId, record.cols, record.rows);
      setState(tab, startState(tab));
      this.#reconnects.cancel(record.id);
      delete record.reconnectState;
      this.#attachSession(tab);
    });
    this.#announceAndSave();
  }

  // Reconnecting

  async reconnect(terminalId: string): Promise<TerminalRecord> {
    const tab = this.getOrThrow(terminalId);
    const { record, backend } = tab;
    if (record.type !== 'ssh') throw new Error(`Terminal ${terminalId} is not a remote SSH terminal`);
    if (record.runtimeState !== 'exited') throw new Error(`Terminal ${terminalId} is not disconnected`);
    if (!isReconnectable(tab)) {
      throw new Error(`Terminal ${terminalId} does not have a reconnectable SSH config`);
    }

    // Kept because `setState` without an exit code deletes it; a failed attempt puts it back.
    const lastExitCode = record.lastExitCode ?? -1;
    // Cleared before the kill, so that the exit this may cause is not taken for a new
    // disconnection.
    tab.session = undefined;
    try {
      backend.kill(record.ptyId);
    } catch {
      // The old session has ended already; what is left of it is no reason to keep the tab closed.
    }
    // From here a second `reconnect` fails as not disconnected, since the state is no longer
    // `exited`.
    setState(tab, 'initializing');
    this.#announce();
    try {
      await this.#startSession(tab);
    } catch (error) {
      if (this.#isOpen(tab)) {
        setState(tab, 'exited', lastExitCode);
        this.#announceAndSave();
      }
      throw error;
    }
    return record;
  }

  #scheduleReconnect({ record }: TerminalTab): void {
    const schedule = this.#reconnects.schedule(
      record.id,
      // A failed attempt shows in the tab's state, and the end of its session leads to the next one.
      () => this.reconnect(record.id).catch(() => {}),
      (attempts) => {
        record.reconnectState = {
          scheduled: false,
          attempt: attempts,
          attempts,
          nextDelayMs: 0,
          gaveUp: true,
        };
      },
    );
    // Without a schedule `reconnectState` is left alone here, so what the give-up callback has set
    // remains.
    if (schedule) {
      const { nextAttempt: attempt, attemptsFired: attempts, nextDelayMs } = schedule;
      record.reconnectState = { scheduled: true, attempt, attempts, nextDelayMs, gaveUp: false };
    }
  }

  // Closing

  kill(terminalId: string): void {
    // Done even when no tab is listed, so that a size noted for this id does not reach a later
    // tab.
    this.#requestedSizes.delete(terminalId);
    this.#reconnects.clear(terminalId);
    const tab = this.#tabs.get(terminalId);
    if (tab) this.#close(tab);
    this.#announceAndSave();
  }

  /**
   * The kill comes before the removal from the map: if it throws, the tab stays listed and
   * `isClosing` is reset. Listeners are told last, when the id no longer finds the tab.
   */
  #close(tab: TerminalTab): void {
    const { id, ptyId } = tab.record;
    tab.input.discard();
    tab.isClosing = true;
    try {
      tab.backend.kill(ptyId);
    } finally {
      tab.isClosing = false;
    }
    this.#feeds.endLog(id);
    this.#tabs.delete(id);
    this.selections.delete(id);
    tab.commands.dispose();
    tab.output.dispose();
    if (this.#primaryLocalId === id) {
      this.#primaryLocalId = this.all().find(({ record }) => record.type === 'local')?.record.id;
    }
    this.#events.closed.notify(id);
  }
}

/** An SSH tab connects first, and a shell on Windows shows itself once its integration is in place. */
function startState({ record, backend }: TerminalTab): TerminalRuntimeState {
  const isHeldBack =
    record.type === 'ssh' || (record.type === 'local' && backend.getRemoteOs(record.ptyId) === 'windows');
  return isHeldBack ? 'initializing' : 'ready';
}

/**
 * Keeps `runtimeState` and `isInitializing` in step. Leaving out the exit code removes the
 * previous one, so a running tab shows none.
 */
function setState({ record }: TerminalTab, state: TerminalRuntimeState, exitCode?: number): void {
  record.runtimeState = state;
  record.isInitializing = state === 'initializing';
  if (exitCode === undefined) delete record.lastExitCode;
  else record.lastExitCode = exitCode;
}

/**
 * Changes the record, the saved configuration and the screen together, but not the backend, which
 * callers resize themselves.
 */
function setSize(tab: TerminalTab, { cols, rows }: TerminalSize): void {
  tab.record.cols = cols;
  tab.record.rows = rows;
  tab.config = { ...tab.config, cols, rows };
  tab.screen.resize({ cols, rows });
}

/**
 * Picks fields by name, so `ptyId` and `capabilities` do not reach clients. The exit code is
 * compared with `undefined` because 0 is a valid code that a truth test would drop.
 */
function renderableTerminal(record: TerminalRecord): RenderableTerminal {
  const { id, title, type, cols, rows, runtimeState, lastExitCode, remoteOs, systemInfo, reconnectState } =
    record;
  return {
    id,
    title,
    type,
    cols,
    rows,
    runtimeState,
    ...(lastExitCode !== undefined && { lastExitCode }),
    ...(remoteOs && { remoteOs }),
    ...(systemInfo && { systemInfo }),
    ...(reconnectState && { reconnectState }),
  };
}
