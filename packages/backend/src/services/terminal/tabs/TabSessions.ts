import type { SshEndpointConfig, TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalRecord, TerminalRuntimeState } from '@tovrel/shared/terminals/terminals.ts';
import { sshConnectionIdentity } from '../machineIdentity.ts';
import type { OutputFeeds } from '../output/OutputFeeds.ts';
import { stripReadyMarker } from '../shell/shellIntegrationMarkers.ts';
import { CLEAR_SCREEN, statusLine } from '../statusLines.ts';
import type { SpawnOptions } from '../TerminalBackend.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import { completeSshAuthMethod } from '../terminalConnectionSupport.ts';
import { AutoReconnect } from './AutoReconnect.ts';
import { StartQueue } from './StartQueue.ts';
import type { TabList } from './TabList.ts';
import type { TabSession, TerminalTab } from './TerminalTab.ts';
import { isReconnectable } from './tabReadiness.ts';
import { normalizeTerminalConfigForRuntime } from './terminalRuntimeConfig.ts';

const MAX_RECONNECT_ATTEMPTS = 10;

/** A local shell that lives shorter than this has probably not been ended by its user. */
const QUICK_END_MS = 3000;
/** After so many quick ends in a row the shell is not started again. */
const MAX_QUICK_ENDS = 5;
/** The pause before the restart after a second quick end; it doubles with each further one. */
const QUICK_END_PAUSE_MS = 250;

/** Within this time a shell ends of which its user takes leave. */
const GOODBYE_MS = 2000;

const NEW_SHELL = statusLine('warning', 'The connection was lost. This is a new shell.');

/** The shells and connections behind the tabs: what they report, and what follows when one ends. */
export class TabSessions {
  readonly #list: TabList;
  readonly #events: TerminalEvents;
  readonly #feeds: OutputFeeds;
  readonly #renewConfig: (config: TerminalConfig) => TerminalConfig;
  readonly #reconnects = new AutoReconnect({ maxAttempts: MAX_RECONNECT_ATTEMPTS });
  /** Sessions that are being started, by tab id. */
  readonly #starting = new Map<string, Promise<void>>();
  readonly #queue = new StartQueue();

  constructor(
    list: TabList,
    events: TerminalEvents,
    feeds: OutputFeeds,
    renewConfig = (config: TerminalConfig) => config,
  ) {
    this.#renewConfig = renewConfig;
    this.#list = list;
    this.#events = events;
    this.#feeds = feeds;
  }

  /** The start that a new tab with this id has to wait for, if there is one. */
  pendingStart(terminalId: string): Promise<void> | undefined {
    return this.#list.has(terminalId) ? undefined : this.#starting.get(terminalId);
  }

  /** Lets no second session start under an id before the fate of this one is known. */
  async alone<T>(terminalId: string, start: () => Promise<T>): Promise<T> {
    const running = start();
    const settled = running.then(
      () => {},
      () => {},
    );
    this.#starting.set(terminalId, settled);
    try {
      return await running;
    } finally {
      if (this.#starting.get(terminalId) === settled) this.#starting.delete(terminalId);
    }
  }

  /** Listens to a session in the turn in which it was started, before it can report anything. */
  attach(tab: TerminalTab): void {
    const { backend, record } = tab;
    const session: TabSession = {
      startedAtMs: performance.now(),
      hasOlderText: tab.output.offset > 0,
    };
    if (tab.lastEnd === 'unreached') session.unshown = '';
    tab.session = session;
    setState(tab, startState(tab));
    if (tab.screen.isBacklogged) backend.setOutputPaused?.(record.ptyId, true);
    tab.commands.shell.started();
    backend.onData(record.ptyId, (data) => {
      if (tab.session !== session) return;
      if (session.hasOlderText && isHeldBack(tab) && data.startsWith(CLEAR_SCREEN)) {
        // A new connection begins on an empty screen, and what the lost one has shown last is wanted most.
        session.hasOlderText = false;
        delete session.unshown;
        tab.output.display(tab.screen.pageBreak);
      }
      this.#receive(tab, data);
    });
    backend.onExit(record.ptyId, (code, commandCode, end) => {
      if (tab.session === session) tab.lastEnd = end;
      this.#ended(tab, session, code, commandCode);
    });
    tab.input.release();
    this.#list.learnMetadata(tab);
  }

  /** Lets a listed tab wait its turn for its first session; what is typed meanwhile is kept. */
  startLater(tab: TerminalTab): void {
    tab.input.pause();
    setState(tab, 'initializing');
    this.#queue.add(tab.record.id, async () => {
      if (this.#list.isOpen(tab)) await this.#start(tab).catch(() => this.#failed(tab, -1));
    });
  }

  releaseWaiting(firstIds: readonly string[]): void {
    void this.#queue.release(firstIds);
  }

  /** Somebody uses the tab, so it waits no longer for its turn. */
  hurry(terminalId: string): void {
    void this.#queue.startNow(terminalId);
  }

  #receive(tab: TerminalTab, data: string): void {
    let text = stripReadyMarker(data);
    const hasNewState = tab.record.isInitializing && this.#learnReadiness(tab);
    if (this.#list.learnMetadata(tab) || hasNewState) this.#list.announce();
    if (hasNewState && tab.hasLostShell && tab.record.runtimeState === 'ready') {
      delete tab.hasLostShell;
      // On its empty screen it looks like the one before, which may have been in another directory. The console of
      // Windows counts the rows itself, and has none for this.
      const hasRoom = tab.backend.getRemoteOs(tab.record.ptyId) !== 'windows';
      if (hasRoom) text = text.replace(CLEAR_SCREEN, CLEAR_SCREEN + NEW_SHELL);
    }
    if (tab.session?.unshown !== undefined) tab.session.unshown += text;
    else this.#show(tab, text);
  }

  #show(tab: TerminalTab, text: string): void {
    tab.output.receive(text, (cleaned) => this.#feeds.add(tab.record, cleaned));
  }

  #learnReadiness(tab: TerminalTab): boolean {
    const { record, backend } = tab;
    const state = record.type === 'ssh' ? backend.getInitializationState?.(record.ptyId) : 'ready';
    if (state === 'ready') {
      setState(tab, 'ready');
      tab.hasLoggedIn = true;
      this.#reconnects.clear(record.id);
      tab.input.release();
      this.#bringBack();
    } else if (state === 'failed') {
      setState(tab, 'exited', -1);
      tab.input.discard();
    }
    return !record.isInitializing;
  }

  #ended(tab: TerminalTab, session: TabSession, code: number, commandCode?: number): void {
    const { record } = tab;
    if (!this.#list.isOpen(tab)) {
      // A closed local tab's shell reports its end late. A new tab may have the id by then, and has not ended.
      if (!this.#list.has(record.id)) this.#announceExit(record.id, code);
      return;
    }
    if (tab.session !== session) return;
    if (hasLoggedOut(tab, code, commandCode)) tab.lastEnd = 'over';
    tab.missesLine = true;
    if (session.unshown && tab.lastEnd !== 'unreached') this.#show(tab, session.unshown);
    const exitCode = Number.isInteger(code) ? code : -1;
    if (record.runtimeState === 'ready' && exitCode === -1) tab.hasLostShell = true;
    tab.output.flush();
    this.#feeds.endLog(record.id);
    tab.commands.sessionEnded(commandCode ?? exitCode);
    // A run opens its next session by itself: it has to go on as the last one, in the same directory.
    const goesOn = !tab.isClosing && !tab.belongsToRun;
    if (record.type === 'local' && goesOn && this.#restart(tab, session, exitCode)) return;
    setState(tab, 'exited', exitCode);
    tab.input.discard();
    if (record.type === 'ssh' && goesOn && tab.lastEnd !== 'over') {
      if (tab.lastEnd === 'unreached' || tab.lastEnd === 'spared') this.#reconnects.excuse(record.id);
      // The same password again and again would lock the account. A machine that has accepted it may be starting.
      if (tab.lastEnd === 'refused' && !tab.hasLoggedIn)
        giveUp(record, this.#reconnects.attemptsFor(record.id));
      else this.#scheduleReconnect(tab);
    }
    this.#announceExit(record.id, code);
  }

  #announceExit(terminalId: string, code: number): void {
    this.#events.send('terminal:exit', { terminalId, code });
    this.#list.announceAndSave();
  }

  /** Starts a local tab's next shell; answers false when its shells keep ending right after their start. */
  #restart(tab: TerminalTab, session: TabSession, exitCode: number): boolean {
    const isQuickEnd = performance.now() - session.startedAtMs < QUICK_END_MS;
    tab.quickEnds = isQuickEnd ? tab.quickEnds + 1 : 0;
    if (tab.quickEnds >= MAX_QUICK_ENDS) return false;
    tab.session = undefined;
    tab.input.pause();
    setState(tab, startState(tab));
    this.#list.announce();

    const start = () => {
      if (!this.#list.isOpen(tab)) return;
      this.#start(tab).catch(() => this.#failed(tab, exitCode));
    };
    if (tab.quickEnds < 2) start();
    else setTimeout(start, QUICK_END_PAUSE_MS * 2 ** (tab.quickEnds - 2));
    return true;
  }

  /** Starts a new session in an open tab, under the old output and with the old offsets. */
  async #start(tab: TerminalTab, options?: SpawnOptions): Promise<void> {
    const { record, backend } = tab;
    const { cols, rows } = record;
    const programExit = tab.output.offset > 0 && tab.screen.programExit;
    if (programExit) tab.output.display(programExit);
    await this.alone(record.id, async () => {
      const ptyId = await backend.spawn(normalizeTerminalConfigForRuntime(tab.config), options);
      if (!this.#list.isOpen(tab)) {
        backend.kill(ptyId);
        throw new Error(`Terminal ${record.id} not found`);
      }
      record.ptyId = ptyId;
      if (record.cols !== cols || record.rows !== rows) backend.resize(ptyId, record.cols, record.rows);
      this.#reconnects.cancel(record.id);
      delete record.reconnectState;
      this.attach(tab);
    });
    this.#list.announceAndSave();
  }

  #failed(tab: TerminalTab, exitCode: number): void {
    if (!this.#list.isOpen(tab)) return;
    setState(tab, 'exited', exitCode);
    tab.input.discard();
    this.#list.announceAndSave();
  }

  /** Reopens an exited SSH tab under its id, because somebody has asked for it or by itself. */
  async reconnect(terminalId: string, { isAsked = true } = {}): Promise<TerminalRecord> {
    const tab = this.#list.getOrThrow(terminalId);
    const { record, backend } = tab;
    if (record.type !== 'ssh') throw new Error(`Terminal ${terminalId} is not a remote SSH terminal`);
    if (record.runtimeState !== 'exited') throw new Error(`Terminal ${terminalId} is not disconnected`);
    if (!isReconnectable(tab)) {
      throw new Error(`Terminal ${terminalId} does not have a reconnectable SSH config`);
    }

    const lastExitCode = record.lastExitCode ?? -1;
    if (isAsked) {
      delete tab.lastEnd;
      delete tab.hasLostShell;
    }
    tab.session = undefined;
    // A password that has been corrected meanwhile must not be refused again: that may lock the account.
    const renewed = completeSshAuthMethod(this.#renewConfig(tab.config));
    // What is typed next is meant for the machine that the tab has shown, also where its entry names another by now.
    const mayLeadElsewhere = isAsked || !tab.hasLoggedIn;
    if (mayLeadElsewhere || sshConnectionIdentity(renewed) === sshConnectionIdentity(tab.config)) {
      tab.config = renewed;
    }
    try {
      backend.kill(record.ptyId);
    } catch {
      // The old session has ended already; what is left of it is no reason to keep the tab closed.
    }
    setState(tab, 'initializing');
    this.#list.announce();
    try {
      await this.#start(tab, { returnsByItself: !isAsked });
    } catch (error) {
      this.#failed(tab, lastExitCode);
      throw error;
    }
    return record;
  }

  /** Connects the tabs whose login has waited for a password that works, now that a machine has accepted one. */
  #bringBack(): void {
    for (const tab of this.#list.all()) {
      const { record, config, lastEnd } = tab;
      if (record.runtimeState !== 'exited') continue;
      const isCorrected =
        lastEnd === 'refused' && passwordsIn(this.#renewConfig(config)) !== passwordsIn(config);
      if (isCorrected || lastEnd === 'spared') this.#comeBack(tab);
    }
  }

  /** Connects a tab by itself; answers false while it waits for a password that others refuse, and has said so. */
  #comeBack({ record, backend, config, lastEnd }: TerminalTab): boolean {
    if (lastEnd === 'spared' && backend.mayLogIn?.(this.#renewConfig(config)) === false) return false;
    // A failed attempt shows in the tab's state, and the end of its session leads to the next one.
    this.reconnect(record.id, { isAsked: false }).catch(() => {});
    return true;
  }

  #scheduleReconnect(tab: TerminalTab): void {
    const { record } = tab;
    const schedule = this.#reconnects.schedule(
      record.id,
      () => {
        if (this.#comeBack(tab)) return;
        this.#reconnects.excuse(record.id);
        this.#scheduleReconnect(tab);
      },
      (attempts) => giveUp(record, attempts),
    );
    if (schedule) {
      const { nextAttempt: attempt, attemptsFired: attempts, nextDelayMs } = schedule;
      record.reconnectState = { scheduled: true, attempt, attempts, nextDelayMs, gaveUp: false };
    }
  }

  /** Forgets what is planned for the tab. */
  cancelReconnect(terminalId: string): void {
    this.#reconnects.clear(terminalId);
  }
}

/** The passwords of the machine and of those on the way to it, in a form that can be compared. */
function passwordsIn(config: TerminalConfig): string {
  const passwords: (string | undefined)[] = [];
  let hop: SshEndpointConfig | undefined = config.type === 'ssh' ? config : undefined;
  for (; hop; hop = hop.jumpHost) passwords.push(hop.password);
  return JSON.stringify(passwords);
}

/**
 * Whether the shell has ended in order while nobody typed and nothing ran: hosts log idle people out like that, and would do
 * so again and again. Others may be using the forwards of a tab in which nobody types.
 */
function hasLoggedOut({ config, commands, input }: TerminalTab, code: number, commandCode = code): boolean {
  if (config.type !== 'ssh' || config.tunnels?.length) return false;
  const isIdle = !commands.active && !commands.shell.state.isRunning;
  const isInOrder = code >= 0 && code === commandCode;
  return isIdle && isInOrder && performance.now() - input.typedAtMs > GOODBYE_MS;
}

function startState(tab: TerminalTab): TerminalRuntimeState {
  return isHeldBack(tab) ? 'initializing' : 'ready';
}

/** An SSH tab connects first, and a shell on Windows shows itself once its integration is in place. */
function isHeldBack({ record, backend }: TerminalTab): boolean {
  return (
    record.type === 'ssh' || (record.type === 'local' && backend.getRemoteOs(record.ptyId) === 'windows')
  );
}

function giveUp(record: TerminalRecord, attempts: number): void {
  record.reconnectState = { scheduled: false, attempt: attempts, attempts, nextDelayMs: 0, gaveUp: true };
}

function setState({ record }: TerminalTab, state: TerminalRuntimeState, exitCode?: number): void {
  record.runtimeState = state;
  record.isInitializing = state === 'initializing';
  if (exitCode === undefined) delete record.lastExitCode;
  else record.lastExitCode = exitCode;
}
