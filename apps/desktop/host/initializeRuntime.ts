/*
 * Brings the desktop host up behind a barrier that keeps the windows waiting. The history storage
 * is migrated first, then the services are built and connected to chats, queues, windows and
 * request handlers, and only then is the barrier marked ready. An error on the way ends at the
 * barrier and in the log, not with the caller. The objects made here are also put on the host, and
 * several steps rely on earlier ones, so their order matters.
 */
import { join } from 'node:path';
import { attachWings } from '@tovrel/backend/runtimes/attachWings.ts';
import { buildServices } from '@tovrel/backend/runtimes/buildServices.ts';
import { restoreTerminals } from '@tovrel/backend/runtimes/restoreTerminals.ts';
import { logDueTask } from '@tovrel/backend/services/automation/scheduler/runScheduledTask.ts';
import { HistoryStorageMigration } from '@tovrel/backend/services/history/HistoryStorageMigration.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { OpenChats } from './chats/OpenChats.ts';
import { PromptQueues } from './chats/PromptQueues.ts';
import type { DesktopHost } from './DesktopHost.ts';
import { applyStartupPolicy, createDesktopGatewayControl } from './desktopGateway.ts';
import { UnsavedTexts } from './editor/UnsavedTexts.ts';
import { DESKTOP_MODEL_ADVICE } from './modelAdvice.ts';
import { chatRequests } from './requests/chatRequests.ts';
import { DesktopGatewayIpcAdapter } from './requests/DesktopGatewayIpcAdapter.ts';
import { monitorRequests } from './requests/monitorRequests.ts';
import { reportRequests } from './requests/reportRequests.ts';
import { windowRequests } from './requests/windowRequests.ts';
import { APP_DIR, APPLICATION } from './shell/application.ts';
import { openAgentStores } from './storage/openAgentStores.ts';
import { blockSleepDuringRuns } from './system/blockSleepDuringRuns.ts';
import { MobileWebServerService } from './system/MobileWebServerService.ts';
import { VersionService } from './system/VersionService.ts';
import { DesktopWindowTransport } from './windows/DesktopWindowTransport.ts';
import { MonitorWindowRegistry } from './windows/MonitorWindowRegistry.ts';
import { showTerminalLook } from './windows/showTerminalLook.ts';
import { tellWindows } from './windows/tellWindows.ts';

const log = logger('Main');

/** The window waits for no more restored shells than these; the others start once it is drawn. */
const SHELLS_BEFORE_WINDOW = 2;

/** Builds the services and lets the windows in; a failure leaves them on the waiting screen, which tells of it. */
export async function initializeRuntime(host: DesktopHost): Promise<void> {
  const { barrier } = host;
  try {
    // Bound, because the migration calls it as a plain function.
    const onStateChange = barrier.updateProgressState.bind(barrier);
    // Must be through before the services are built, as they work on the same store directory.
    await new HistoryStorageMigration({ baseDir: host.storeDir, onStateChange }).run();
    await startServices(host);
    barrier.markReady();
  } catch (error) {
    // Read before anything is marked, so the status is the one the failure left behind.
    const { status, detectedLegacy } = barrier.getState();
    const message = detectedLegacy
      ? 'Conversation history migration finished, but Tovrel could not finish startup.'
      : 'Tovrel could not finish startup after preparing history storage.';
    // If the migration has already reported an error state through onStateChange, that one stays
    // on the screen. Otherwise, say when building the services throws, the general message is
    // shown.
    if (status !== 'error') barrier.markError(error, { message });
    log.error('Failed to finish desktop startup:', error);
  }
}

/**
 * Anything thrown or rejected by an awaited step reaches initializeRuntime, which then does not
 * mark the barrier ready.
 */
async function startServices(host: DesktopHost): Promise<void> {
  const { shell, userDataDir, storeDir, settingsService } = host;
  const stores = openAgentStores(host);
  // This and the memory file are not awaited, so neither holds up the window.
  log.inBackground('Reading the skills', stores.skillService.reload());
  log.inBackground('Creating the memory file', stores.memoryService.ensureMemoryFile());
  const services = buildServices({ name: 'desktop', dataDir: userDataDir, storeDir, stores });
  host.services = services;
  const { agentService, gatewayService, resourceMonitorService } = services;
  agentService.setModelAdvice(DESKTOP_MODEL_ADVICE);
  services.resources.defer(
    blockSleepDuringRuns(shell.powerSaveBlocker, host.uiSettingsStore, gatewayService),
  );
  showTerminalLook(host, services.terminalService);
  await restoreTerminals(services, { shellsAtOnce: SHELLS_BEFORE_WINDOW });
  const openChats = new OpenChats(shell, userDataDir);
  // Queued prompts take the same way as tasks that a page starts: both end in dispatchTask.
  const promptQueues = new PromptQueues(openChats, (...task) => gatewayService.dispatchTask(...task));
  const unsavedTexts = new UnsavedTexts(shell, userDataDir);
  host.openChats = openChats;
  host.unsavedTexts = unsavedTexts;
  gatewayService.registerTransport(
    new DesktopWindowTransport(
      shell,
      services.terminalService,
      () => host.uiSettingsStore.getSettings().terminal.scrollback,
    ),
  );
  // Registered as a transport only to listen. The queues learn from the UI updates when a task
  // begins, ends or reports an error, and have no use for the other two kinds of message.
  gatewayService.registerTransport({
    id: 'prompt-queues',
    type: 'desktop',
    send() {},
    emitEvent() {},
    sendUIUpdate: (update) => promptQueues.follow(update),
  });
  // To a queue, the end of a stopped task would be the sign for its next prompt.
  gatewayService.sessionStopping.add((sessionId) => promptQueues.stop(sessionId));
  tellWindows(shell, services);
  // After the windows have heard of it: one that loses its last chat makes room for a new one.
  gatewayService.sessionsDeleted.add((sessionIds) => {
    for (const id of sessionIds) openChats.close(id);
  });

  // Changes the bridges of these same services in place, besides returning the control.
  const gatewayControl = createDesktopGatewayControl(services);
  // Asked for when needed rather than passed as a value: the gateway gets its port only with the
  // start-up policy further down. While it does not run, there is no port to give.
  const mobileWebServer = new MobileWebServerService(join(APP_DIR, '../mobile-web/dist'), () => {
    const { running, port } = gatewayControl.getState();
    return running ? { port } : undefined;
  });
  host.gatewayControl = gatewayControl;
  host.mobileWebServer = mobileWebServer;
  const versionService = new VersionService(APPLICATION, userDataDir);
  // The spreads copy what the host holds at this moment, so the fields the handlers need have to
  // be set above. Where names coincide, the later spread wins.
  new DesktopGatewayIpcAdapter({
    ...host,
    ...services,
    ...stores,
    gatewayControl,
    mobileWebServer,
    versionService,
  }).registerHandlers();
  const monitorRegistry = new MonitorWindowRegistry(resourceMonitorService);
  // The registry decides where a snapshot goes, so the channel name is dropped.
  resourceMonitorService.setPublisher((_channel, snapshot) => monitorRegistry.publish(snapshot));
  shell.handle(monitorRequests(monitorRegistry, resourceMonitorService));
  shell.handle(windowRequests(shell, host.windows));
  shell.handle(chatRequests(openChats, promptQueues));
  shell.handle({
    'unsavedTexts:take': (page) => unsavedTexts.take(page),
    'unsavedTexts:keep': (page, texts) => unsavedTexts.keep(page, texts),
  });

  // Awaited, but a port that is taken does not end the start-up: applyStartupPolicy logs the
  // failure and returns.
  await applyStartupPolicy(gatewayControl, settingsService.getSettings().gateway.ws);
  log.inBackground('Starting the MCP servers', stores.mcpToolService.reloadAll());
  agentService.updateSettings(settingsService.getSettings());
  const { agentRunLedger, automation } = attachWings(services, { onTaskDue: logDueTask });
  host.automation = automation;
  // These handlers need the ledger that attachWings returns, so they come last, still ahead of the
  // barrier being marked ready.
  shell.handle(reportRequests(services, agentRunLedger));
}
