import type { FileWrite } from '@tovrel/shared/desktop/filesystem.ts';
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import { type TerminalConfig, winrmLineSystem } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { DirectoryListing } from '@tovrel/shared/terminals/files.ts';
import { isPathMissingError } from '@tovrel/shared/terminals/isPathMissingError.ts';
import type { TabScreen } from '@tovrel/shared/terminals/TabScreen.ts';
import type {
  LineSystem,
  RemoteOs,
  RenderableTerminal,
  TerminalRecord,
  TerminalRuntimeSnapshot,
} from '@tovrel/shared/terminals/terminals.ts';
import type { RecordingOptions, SessionLogger, SessionRecorder, TabStateStorage } from './collaborators.ts';
import type { ExpectedPlace, PlacedChat } from './commands/ChatPlaces.ts';
import type { BegunLine } from './commands/CommandLine.ts';
import type { CommandPlace } from './commands/CommandPlace.ts';
import {
  type RunCommandOptions,
  type TerminalCommandResult,
  type TerminalCommandTask,
  UnknownTask,
} from './commands/commandTasks.ts';
import { findLineSystems } from './commands/findLineSystems.ts';
import * as identity from './machineIdentity.ts';
import type { TerminalLook } from './output/HeadlessScreen.ts';
import { OutputFeeds } from './output/OutputFeeds.ts';
import { escapeShellPathList } from './ShellUtility.ts';
import type {
  ExecOnSessionOptions,
  ExecOnSessionResult,
  FileChunkRead,
  FileChunkWrite,
  FileChunkWriteOptions,
  FileCopyOptions,
  FileStat,
  TerminalBackend,
} from './TerminalBackend.ts';
import { TerminalEvents } from './TerminalEvents.ts';
import { TerminalFiles } from './TerminalFiles.ts';
import { findKeyHolder, type KeyHolder } from './tabs/findKeyHolder.ts';
import { holdsWork } from './tabs/holdsWork.ts';
import { TabList } from './tabs/TabList.ts';
import { TabSessions } from './tabs/TabSessions.ts';
import { type RestoreOptions, type RestoreResult, TerminalTabs } from './tabs/TerminalTabs.ts';
import { canUseFilesystem, canWrite, isReconnectable, runtimeSnapshot } from './tabs/tabReadiness.ts';

export interface TerminalServiceOptions {
  /** Without it no tab outlives the process. */
  terminalStateStore?: TabStateStorage;
  /** By connection type. */
  backends: Readonly<Record<string, TerminalBackend>>;
  /** A configuration as it stands now; asked before a tab is connected again. */
  renewConfig?: (config: TerminalConfig) => TerminalConfig;
}

/**
 * The one hub through which the rest of the system reaches terminal tabs, whatever machine stands behind them.
 * Tab ids are texts; an operation on a missing tab answers nothing or does nothing unless it says that it fails.
 */
export class TerminalService {
  readonly #events = new TerminalEvents();
  readonly #feeds = new OutputFeeds(this.#events, (id) => {
    const tab = this.#list.get(id);
    return tab && identity.loggedMachineIdentity(tab.config);
  });
  readonly #list: TabList;
  readonly #sessions: TabSessions;
  readonly #tabs: TerminalTabs;
  readonly #files: TerminalFiles;
  readonly #otherWork: ((terminalId: string) => boolean)[] = [];

  constructor(options: TerminalServiceOptions) {
    const backends = new Map(Object.entries(options.backends));
    this.#list = new TabList(this.#events, options.terminalStateStore);
    this.#sessions = new TabSessions(this.#list, this.#events, this.#feeds, options.renewConfig);
    this.#tabs = new TerminalTabs(backends, this.#list, this.#sessions, this.#events, this.#feeds);
    this.#files = new TerminalFiles(this.#list, this.#events);
  }

  /** The function through which every event leaves; a later publisher may call the one it replaces. */
  get rawEventPublisher(): RawEventPublisher | null {
    return this.#events.publisher;
  }

  setRawEventPublisher(publisher: RawEventPublisher): void {
    this.#events.publisher = publisher;
  }

  setSessionLogger(logger: SessionLogger): void {
    this.#feeds.logger = logger;
  }

  setSessionRecorder(recorder: SessionRecorder): void {
    this.#feeds.recorder = recorder;
  }

  /** Called after a new tab has been announced; answers a function that removes the listener. */
  onTerminalCreated(listener: (terminalId: string) => void): () => void {
    return this.#events.created.add((terminalId) => listener(terminalId));
  }

  /** Called after every output chunk, every input that went straight to the tab and every use of its files. */
  onTerminalData(listener: (terminalId: string) => void): () => void {
    return this.#events.data.add((terminalId) => listener(terminalId));
  }

  /** Called after a tab has been closed. */
  onTerminalClosed(listener: (terminalId: string) => void): () => void {
    return this.#events.closed.add((terminalId) => listener(terminalId));
  }

  /** Called after a file has been given a new content, whoever asked for it. */
  onFileWritten(listener: (write: FileWrite) => void): () => void {
    return this.#events.fileWritten.add(listener);
  }

  /** Creates the tab, or applies the configuration to the tab that has its id. */
  createTerminal(config: TerminalConfig): Promise<TerminalRecord> {
    return this.#tabs.create(config);
  }

  /**
   * Opens a tab that belongs to one run of automation, which closes it again. It is not saved, never idle and never
   * reconnected, and its logs and recordings do not show the secrets.
   */
  async createRunTerminal(config: TerminalConfig, secrets: readonly string[] = []): Promise<TerminalRecord> {
    const record = await this.#tabs.create(config, { belongsToRun: true });
    this.#feeds.hideSecrets(record, secrets);
    return record;
  }

  isRunTerminal(terminalId: string): boolean {
    return this.#list.get(terminalId)?.belongsToRun === true;
  }

  /** Opens the tabs of the last run; a tab that cannot be opened is reported, not thrown. */
  restorePersistedTerminals(options?: RestoreOptions): Promise<RestoreResult> {
    return this.#tabs.restore(options);
  }

  /** Gives the restored tabs that still wait their shells, one by one and these first. */
  startWaitingTerminals(firstIds: readonly string[]): void {
    this.#sessions.releaseWaiting(firstIds);
  }

  /** Reopens an exited SSH tab under its id. */
  reconnectTerminal(terminalId: string): Promise<TerminalRecord> {
    return this.#sessions.reconnect(terminalId);
  }

  kill(terminalId: string): void {
    this.#tabs.kill(terminalId);
  }

  /** Saves the tab list now; for the end of the process. */
  flushPersistedState(): void {
    this.#list.persistence.flush();
  }

  /** Renames a tab; the title need not be unique. */
  setTitle(terminalId: string, title: string): void {
    this.#tabs.setTitle(terminalId, title);
  }

  resize(terminalId: string, cols: number, rows: number): void {
    this.#tabs.resize(terminalId, cols, rows);
  }

  /** Every tab's record, in tab order. */
  getDisplayTerminals(): TerminalRecord[] {
    return this.#list.all().map((tab) => tab.record);
  }

  /** The records of the tabs that are ready. */
  getAllTerminals(): TerminalRecord[] {
    return this.getDisplayTerminals().filter((record) => record.runtimeState === 'ready');
  }

  /** Every tab as clients see it, in tab order. */
  listRenderableTerminals(): RenderableTerminal[] {
    return this.#list.renderable();
  }

  getTerminalById(terminalId: string): TerminalRecord | undefined {
    return this.#list.get(terminalId)?.record;
  }

  /** Whether the tab is there, or just being opened: what is typed then waits for it. */
  hasTerminal(terminalId: string): boolean {
    return this.#list.has(terminalId) || this.#sessions.pendingStart(terminalId) !== undefined;
  }

  /** Fails with "Terminal ID not found". */
  getTerminalOrThrow(terminalId: string): TerminalRecord {
    return this.#list.getOrThrow(terminalId).record;
  }

  /** Answers the id when a tab has it; titles are not consulted. */
  findTerminalId(idOrName: string): string | undefined {
    return this.#list.get(idOrName)?.record.id;
  }

  /** The tab with that id, else every tab with exactly that title; `bestMatch` only when there is no doubt. */
  resolveTerminal(idOrName: string): { found: TerminalRecord[]; bestMatch?: TerminalRecord } {
    const byId = this.getTerminalById(idOrName);
    const found = byId ? [byId] : this.getDisplayTerminals().filter((record) => record.title === idOrName);
    return found.length === 1 ? { found, bestMatch: found[0] } : { found };
  }

  /** The tab's configuration with every connection field, credentials included. */
  getTerminalConfig(terminalId: string): TerminalConfig | null {
    return this.#list.get(terminalId)?.config ?? null;
  }

  /** Fails with "Terminal ID not found". */
  getTerminalType(terminalId: string): string {
    return this.getTerminalOrThrow(terminalId).type;
  }

  getTerminalRuntimeSnapshot(terminalId: string): TerminalRuntimeSnapshot | null {
    const tab = this.#list.get(terminalId);
    return tab ? runtimeSnapshot(tab) : null;
  }

  isTerminalReconnectable(terminalId: string): boolean {
    const tab = this.#list.get(terminalId);
    return tab !== undefined && isReconnectable(tab);
  }

  canWriteToTerminal(record: TerminalRecord): boolean {
    return canWrite(record);
  }

  canUseFilesystemForTerminal(record: TerminalRecord): boolean {
    return canUseFilesystem(record);
  }

  /** The working directory as last reported by the tab's shell. */
  getCwd(terminalId: string): string | undefined {
    const tab = this.#list.get(terminalId);
    return tab?.backend.getCwd(tab.record.ptyId);
  }

  async getHomeDir(terminalId: string): Promise<string | undefined> {
    const tab = this.#list.get(terminalId);
    return tab?.backend.getHomeDir(tab.record.ptyId);
  }

  getRemoteOs(terminalId: string): RemoteOs | undefined {
    const tab = this.#list.get(terminalId);
    if (!tab) return undefined;
    tab.record.remoteOs ??= tab.backend.getRemoteOs(tab.record.ptyId);
    return tab.record.remoteOs;
  }

  /**
   * By whose rules the tab's next lines may be read, those of its own shell first; nothing known means bash's. Lines that are
   * about to be typed may themselves begin another shell, which then reads the rest.
   */
  getLineSystems(terminalId: string, lines = ''): (LineSystem | undefined)[] {
    const config = this.getTerminalConfig(terminalId);
    const tab = this.#list.get(terminalId);
    if (config?.type === 'winrm') return [winrmLineSystem(config)];
    return tab ? findLineSystems(tab.commands.shell, this.getRemoteOs(terminalId), lines) : [undefined];
  }

  /** Whether the tab's shell speaks the language of `sh`, where that is known. */
  isPosixShell(terminalId: string): boolean | undefined {
    const tab = this.#list.get(terminalId);
    return tab?.backend.isPosixShell?.(tab.record.ptyId);
  }

  /** Runs a command beside the tab's shell; null when the tab cannot do that or anything fails. */
  async execOnTerminal(
    terminalId: string,
    command: string,
    timeoutMs = 6000,
    options?: ExecOnSessionOptions,
  ): Promise<ExecOnSessionResult | null> {
    const tab = this.#list.get(terminalId);
    return (await tab?.backend.execOnSession?.(tab.record.ptyId, command, timeoutMs, options)) ?? null;
  }

  getSshConnectionIdentity(terminalId: string, options: { includeUsername?: boolean } = {}): string | null {
    const config = this.getTerminalConfig(terminalId);
    return config && identity.sshConnectionIdentity(config, options);
  }

  /** Tabs with equal identities share one file system. Fails with "Terminal ID not found". */
  getFileSystemIdentity(terminalId: string): string | null {
    const { record, config } = this.#list.getOrThrow(terminalId);
    return record.capabilities.supportsFilesystem ? identity.sessionMachineIdentity(config) : null;
  }

  /** Tabs with equal identities share one resource monitor. Fails with "Terminal ID not found". */
  getMonitorIdentity(terminalId: string): string | null {
    const { record, config } = this.#list.getOrThrow(terminalId);
    return record.capabilities.supportsMonitor ? identity.sessionMachineIdentity(config) : null;
  }

  /** Tabs with equal identities reach one machine, as whichever user. */
  getTransferMachineIdentity(terminalId: string): string | null {
    const tab = this.#list.get(terminalId);
    return tab?.record.capabilities.supportsFilesystem ? identity.transferMachineIdentity(tab.config) : null;
  }

  /** Types into the tab; what a connecting tab cannot take yet is held and follows when it is ready. */
  write(terminalId: string, data: string): void {
    const opening = this.#sessions.pendingStart(terminalId);
    // In the order in which it came, since each waits for the same promise.
    if (opening) return void opening.then(() => this.write(terminalId, data));
    this.#sessions.hurry(terminalId);
    this.#list.get(terminalId)?.input.write(data);
  }

  /**
   * Types what has just been typed into one tab into every listed one that can take it now and has the beginning of that line;
   * answers the ids of those.
   */
  writeBroadcast(terminalIds: readonly string[], data: string, originId?: string): string[] {
    const beginsLine = this.#list.get(originId ?? '')?.input.hasBegunLine ?? true;
    return terminalIds.filter((id) => {
      const tab = this.#list.get(id);
      if (!tab) return false;
      tab.missesLine = (tab.missesLine && !beginsLine) || !canWrite(tab.record);
      if (!tab.missesLine) tab.input.send(data);
      return !tab.missesLine;
    });
  }

  /** Types dropped paths, each as one word of the tab's shell. */
  writePaths(terminalId: string, paths: readonly string[]): void {
    const [system] = this.getLineSystems(terminalId);
    const text = escapeShellPathList(paths, system === 'cmd' ? 'windows' : system);
    if (text) this.#list.get(terminalId)?.input.send(text);
  }

  /** Types Ctrl-C. */
  interrupt(terminalId: string): void {
    this.#list.get(terminalId)?.input.send('\x03');
  }

  /** Remembers the selection that a window reports, also for a tab that is not there yet. */
  setSelection(terminalId: string, text: string): void {
    this.#tabs.selections.set(terminalId, text);
  }

  getSelection(terminalId: string): string {
    return this.#tabs.selections.get(terminalId) ?? '';
  }

  /** Tells how windows show the tabs, which programs ask for. Without windows it is unknown. */
  useLook(look: TerminalLook): void {
    this.#list.useLook(look);
  }

  /** The tab's screen and scrollback for a new emulator; null when the tab has not shown anything yet. */
  async getScreen(terminalId: string): Promise<TabScreen | null> {
    return (await this.#list.get(terminalId)?.output.drawScreen()) ?? null;
  }

  /** The tab's output from an absolute offset on, as far as it is still kept. */
  getBufferDelta(terminalId: string, fromOffset: number): string {
    return this.#list.get(terminalId)?.output.delta(fromOffset) ?? '';
  }

  /** The modes that an emulator has to be in before it shows a delta whose beginning is lost, else empty. */
  getMissedModes(terminalId: string, fromOffset: number, delta: string): string {
    return this.#list.get(terminalId)?.output.missedModes(fromOffset, delta) ?? '';
  }

  getCurrentOffset(terminalId: string): number {
    return this.#list.get(terminalId)?.output.offset ?? 0;
  }

  /** The last lines of the tab's screen and scrollback; as many as the screen has when no count is given. */
  getRecentOutput(terminalId: string, lines?: number): string {
    return this.#list.get(terminalId)?.output.recent(lines) ?? '';
  }

  /** What the program that runs in the tab shows, without the line that has started it, which may hold a password. */
  getProgramOutput(terminalId: string): string {
    return this.#list.get(terminalId)?.output.recentOfProgram() ?? '';
  }

  /** Active recordings: tab id to recording id. */
  get activeRecordings(): Map<string, string> {
    return this.#feeds.activeRecordings;
  }

  /**
   * Records the tab's output from now on, by default at the size that the tab has; answers the recording's id. Fails
   * with "Terminal ID not found".
   */
  startRecording(terminalId: string, { title, width, height }: RecordingOptions = {}): string {
    const { cols, rows } = this.getTerminalOrThrow(terminalId);
    return this.#feeds.startRecording(terminalId, { title, width: width ?? cols, height: height ?? rows });
  }

  /** Answers the id of the recording that it stopped, or null. */
  stopRecording(terminalId: string): string | null {
    return this.#feeds.stopRecording(terminalId);
  }

  isRecording(terminalId: string): boolean {
    return this.activeRecordings.has(terminalId);
  }

  /**
   * Runs a command in the tab and waits for its end, at most 120 seconds; then it goes on in the background. Fails when
   * something in the tab would take the command as its own input.
   */
  async runCommandAndWait(
    terminalId: string,
    command: string,
    options: RunCommandOptions = {},
  ): Promise<TerminalCommandResult> {
    const { commands } = this.#list.getOrThrow(terminalId);
    const { id } = commands.start(command, 'wait', options);
    return commands.wait(id, options);
  }

  /** Starts a command and answers its task id as soon as the tab has it. Fails when that refuses it. */
  async runCommandNoWait(
    terminalId: string,
    command: string,
    options: Pick<RunCommandOptions, 'onFinished' | 'place' | 'chatId' | 'onBegunLine'> = {},
  ): Promise<string> {
    const { id, dispatched } = this.#list.getOrThrow(terminalId).commands.start(command, 'nowait', options);
    const refusal = await dispatched;
    if (refusal) throw refusal;
    return id;
  }

  /** Waits for a command that was started before. Fails when the tab or the task is gone. */
  async waitForTask(
    terminalId: string,
    taskId: string,
    options: RunCommandOptions = {},
  ): Promise<TerminalCommandResult> {
    const tab = this.#list.get(terminalId);
    if (!tab) throw new UnknownTask(taskId);
    return tab.commands.wait(taskId, options);
  }

  getCommandTask(terminalId: string, commandId: string): TerminalCommandTask | undefined {
    return this.getCommandTasks(terminalId).find((task) => task.id === commandId);
  }

  /** The tab's commands, newest first; none while the tab is initialising. */
  getCommandTasks(terminalId: string): TerminalCommandTask[] {
    const tab = this.#list.get(terminalId);
    return !tab || tab.record.isInitializing ? [] : tab.commands.list();
  }

  /** Waits for the tab's own shell to prompt; false when something else is known to read the next line still. */
  async untilOwnPrompt(terminalId: string, limitMs: number, signal?: AbortSignal): Promise<boolean> {
    return this.#list.getOrThrow(terminalId).commands.shell.untilOwnPrompt(limitMs, signal);
  }

  getActiveTaskId(terminalId: string): string | undefined {
    return this.#list.get(terminalId)?.commands.active?.id;
  }

  /** Whether a command runs in the tab, whoever has started it. */
  isBusy(terminalId: string): boolean {
    const tab = this.#list.get(terminalId);
    if (!tab) return false;
    const { active, shell } = tab.commands;
    if (active || shell.state.isRunning) return true;
    // A shell that reports nothing is known only by who has its terminal.
    return !shell.state.hasPrompted && tab.backend.hasForegroundJob?.(tab.record.ptyId) === true;
  }

  /** What runs in the tab, as far as its name can be known; nothing when the tab is idle. */
  async describeRunningCommand(terminalId: string): Promise<string | undefined> {
    const tab = this.#list.get(terminalId);
    if (!tab || !this.isBusy(terminalId)) return undefined;
    const { active, shell } = tab.commands;
    if (!active && (await shell.silentPrompt())) return undefined;
    return active?.command ?? tab.backend.getForegroundCommand?.(tab.record.ptyId)?.join(' ') ?? '';
  }

  /** Waits until a new shell has run its start files, or they wait for their user. */
  async untilStarted(terminalId: string, signal?: AbortSignal): Promise<void> {
    await this.#list.get(terminalId)?.commands.shell.untilStarted(signal);
  }

  /** The program that has the tab's keys, such as "ssh db-01", where what is typed may run elsewhere than in the tab's shell. */
  async getKeyHolder(terminalId: string): Promise<KeyHolder | undefined> {
    const tab = this.#list.get(terminalId);
    return tab && findKeyHolder(tab);
  }

  /** Where a command would run now; for one that is yet to be judged, or to be allowed by the user. */
  getCommandPlace(terminalId: string): CommandPlace | undefined {
    return this.#list.get(terminalId)?.commands.shell.place;
  }

  /** Where a chat's next command is meant to run, and once why it would not run there. */
  expectPlace(terminalId: string, chat: PlacedChat): ExpectedPlace | undefined {
    return this.#list.get(terminalId)?.commands.chats.expect(chat);
  }

  /** The chat has been told where the tab stands, or has led it there. */
  chatLearnsPlace(terminalId: string, chatId: string): void {
    this.#list.get(terminalId)?.commands.chats.learn(chatId);
  }

  /** The chat's user writes to it, and sees where its tabs stand. */
  userWritesToChat(chatId: string): void {
    for (const { commands } of this.#list.all()) commands.chats.userWrites(chatId);
  }

  /** What of the tab's next line has been typed already. */
  getBegunLine(terminalId: string): BegunLine {
    return this.#list.get(terminalId)?.commands.shell.line.begun ?? { keys: '', isContinued: false };
  }

  /** Whether closing the tab would end or lose something of its user's; what is not known counts as that by default. */
  async holdsWork(terminalId: string, whenUnknown = true): Promise<boolean> {
    await this.#sessions.pendingStart(terminalId);
    const tab = this.#list.get(terminalId);
    if (!tab) return false;
    return this.#otherWork.some((isAtWork) => isAtWork(terminalId)) || holdsWork(tab, whenUnknown);
  }

  /** Lets a service that works through tabs say when closing one would end that. */
  addOtherWork(isAtWork: (terminalId: string) => boolean): void {
    this.#otherWork.push(isAtWork);
  }

  hasPortForwards(terminalId: string): boolean {
    const config = this.#list.get(terminalId)?.config;
    return config?.type === 'ssh' && (config.tunnels ?? []).length > 0;
  }

  readFile(terminalId: string, path: string): Promise<Uint8Array> {
    return this.#files.on(terminalId, path, (backend, ptyId, target) => backend.readFile(ptyId, target));
  }

  writeFile(terminalId: string, path: string, text: string): Promise<void> {
    return this.#files.onNew(terminalId, path, async (backend, ptyId, filePath) => {
      await backend.writeFile(ptyId, filePath, text);
      this.#events.fileWritten.notify({ terminalId, filePath });
    });
  }

  writeFileBytes(terminalId: string, path: string, bytes: Uint8Array): Promise<void> {
    return this.#files.onNew(terminalId, path, async (backend, ptyId, filePath) => {
      await backend.writeFileBytes(ptyId, filePath, bytes);
      this.#events.fileWritten.notify({ terminalId, filePath });
    });
  }

  readFileChunk(
    terminalId: string,
    path: string,
    offset: number,
    chunkSize: number,
    options?: { totalSizeHint?: number },
  ): Promise<FileChunkRead> {
    return this.#files.on(terminalId, path, (backend, ptyId, target) =>
      backend.readFileChunk(ptyId, target, offset, chunkSize, options),
    );
  }

  writeFileChunk(
    terminalId: string,
    path: string,
    offset: number,
    content: Uint8Array | string,
    options?: FileChunkWriteOptions,
  ): Promise<FileChunkWrite> {
    return this.#files.onNew(terminalId, path, (backend, ptyId, target) =>
      backend.writeFileChunk(ptyId, target, offset, content, options),
    );
  }

  /** A missing file is an answer, not a failure. */
  statFile(terminalId: string, path: string): Promise<FileStat> {
    return this.#files.on(terminalId, path, (backend, ptyId, target) => backend.statFile(ptyId, target));
  }

  /** Lists a directory; without a path the tab's working directory, or the nearest one that still exists. */
  listDirectory(terminalId: string, path?: string): Promise<DirectoryListing> {
    return this.#files.listDirectory(terminalId, path);
  }

  createDirectory(terminalId: string, path: string, mode?: number): Promise<void> {
    return this.#files.onNew(terminalId, path, (backend, ptyId, target) =>
      backend.createDirectory(ptyId, target, mode),
    );
  }

  createFile(terminalId: string, path: string, mode?: number): Promise<void> {
    return this.#files.onNew(terminalId, path, (backend, ptyId, target) =>
      backend.createFile(ptyId, target, mode),
    );
  }

  deletePath(terminalId: string, path: string, options?: { recursive?: boolean }): Promise<void> {
    return this.#files.deletePath(terminalId, path, options);
  }

  renamePath(terminalId: string, sourcePath: string, targetPath: string): Promise<void> {
    return this.#files.rename(terminalId, sourcePath, targetPath);
  }

  /** Copies a file of the tab's machine to this one; null when the tab has no such short cut. */
  downloadFileToLocalPath(
    terminalId: string,
    sourcePath: string,
    localTargetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number } | null> {
    return this.#files.on(
      terminalId,
      sourcePath,
      async (backend, ptyId, source) =>
        (await backend.downloadFileToLocalPath?.(ptyId, source, localTargetPath, options)) ?? null,
    );
  }

  /** Copies a file of this machine to the tab's; null when the tab has no such short cut. */
  uploadFileFromLocalPath(
    terminalId: string,
    localSourcePath: string,
    targetPath: string,
    options?: FileCopyOptions,
  ): Promise<{ totalBytes: number } | null> {
    return this.#files.onNew(
      terminalId,
      targetPath,
      async (backend, ptyId, target) =>
        (await backend.uploadFileFromLocalPath?.(ptyId, localSourcePath, target, options)) ?? null,
    );
  }

  /** Writes a whole file of a remote tab from its pieces; a failure leaves an earlier one as it was. */
  receiveFile(
    terminalId: string,
    path: string,
    pieces: AsyncIterable<Uint8Array>,
    mode: number,
  ): Promise<void> {
    return this.#files.onNew(terminalId, path, (backend, ptyId, target) => {
      if (!backend.receiveFile)
        throw new Error(`Terminal ${terminalId} takes no files from another machine.`);
      return backend.receiveFile(ptyId, target, pieces, mode);
    });
  }

  /** Waits until files below a directory are on the disk of the tab's machine, where that can tell. */
  async syncFiles(terminalId: string, directory: string, paths: readonly string[]): Promise<void> {
    await this.#files.on(terminalId, directory, async (backend, ptyId) => backend.syncFiles?.(ptyId, paths));
  }

  /** The one path of a file that links give several; a missing file, or one that does not tell, keeps the given one. */
  realPath(terminalId: string, path: string): Promise<string> {
    return this.#files.on(
      terminalId,
      path,
      async (backend, ptyId, target) => (await backend.realPath?.(ptyId, target).catch(() => null)) ?? target,
    );
  }

  /** The path as the file operations use it. Fails with "Terminal ID not found". */
  async resolvePathForFileSystem(terminalId: string, path: string): Promise<string> {
    return this.#files.resolve(this.#list.getOrThrow(terminalId), path);
  }

  /** The path as the file operations use it; unchanged for a missing tab. */
  async resolvePath(terminalId: string, path: string): Promise<string> {
    const tab = this.#list.get(terminalId);
    return tab ? this.#files.resolve(tab, path) : path;
  }

  /** Asks the tab's shell for its directories where that takes an effort. */
  async refreshTerminalSessionState(terminalId: string): Promise<void> {
    const tab = this.#list.get(terminalId);
    if (tab) await this.#files.refresh(tab);
  }

  /** The directories that `listDirectory` tries when the tab's own is gone. */
  async getDirectoryFallbackPaths(terminalId: string, remoteOs?: RemoteOs): Promise<string[]> {
    return this.#files.fallbackPaths(this.#list.getOrThrow(terminalId), remoteOs);
  }

  isPathMissingError(error: unknown): boolean {
    return isPathMissingError(error);
  }
}
