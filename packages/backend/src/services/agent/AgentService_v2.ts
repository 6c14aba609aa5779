import { readAutomationBlock } from '@tovrel/shared/automation/readAutomationBlock.ts';
import type { StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type {
  BranchResult,
  ChatHistoryEntry,
  ChatSession,
  ChatSessionSummary,
  RollbackResult,
  StoredChatSession,
} from '@tovrel/shared/chat/chatSessions.ts';
import type { PluginToolStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { abortIfNeeded, isAbortError } from '../../util/async/abort.ts';
import { type AgentEventPublisher, AgentHelpers } from '../AgentHelper/helpers.ts';
import { CommandApprovals } from '../AgentHelper/tools/commands/CommandApprovals.ts';
import { SafeMemorySaver } from '../AgentHelper/utils/SafeMemorySaver.ts';
import { SelfCorrectionRuntimeManager } from '../AgentHelper/utils/SelfCorrectionRuntimeManager.ts';
import { OwnFiles } from '../security/OwnFiles.ts';
import type { AgentCollaborators, AgentRuntime, AgentServices } from './AgentRuntime.ts';
import { getActiveMemoryProfileId } from './activeMemoryProfile.ts';
import { EnabledSkills } from './EnabledSkills.ts';
import type { GatewayHooks } from './GatewayHooks.ts';
import { type PluginTool, PluginTools } from './PluginTools.ts';
import { PassChatTempExportService } from './passChat/PassChatTempExportService.ts';
import { runAgent } from './run/runAgent.ts';
import type { AgentRunContext } from './run/runInput.ts';
import { branchFromMessage } from './sessions/branchFromMessage.ts';
import { deleteSessions } from './sessions/deleteSessions.ts';
import { type ModelAdvice, SERVER_MODEL_ADVICE } from './sessions/ModelAdvice.ts';
import { rollbackToMessage } from './sessions/rollbackToMessage.ts';
import {
  getEffectiveMaxTokensFromBinding,
  type SessionModelBinding,
  SessionModelBindings,
} from './sessions/SessionModelBindings.ts';
import { getAllChatHistory, renameChatSession } from './sessions/storedSessions.ts';

/**
 * The agent of a host: it turns the messages of every chat session into runs and keeps their conversations. Only the
 * event publisher and the settings are needed for a run; whatever else is not wired switches off what uses it.
 */
export class AgentService_v2 {
  readonly #runtime: AgentRuntime;
  readonly #checkpointer = new SafeMemorySaver();

  constructor(
    terminalService: AgentServices['terminalService'],
    commandPolicyService: AgentServices['commandPolicyService'],
    mcpToolService: AgentServices['mcpToolService'],
    skillService: AgentServices['skillService'],
    memoryService: AgentServices['memoryService'],
    uiHistoryService: AgentServices['uiHistoryService'],
    chatHistoryService: AgentServices['chatHistoryService'],
    imageAttachmentService?: AgentServices['imageAttachmentService'],
    fileTransferService?: AgentServices['fileTransferService'],
    ownFiles = new OwnFiles({ directories: [], open: async () => [] }),
  ) {
    const hooks: GatewayHooks = {};
    this.#runtime = {
      services: {
        terminalService,
        commandPolicyService,
        mcpToolService,
        skillService,
        memoryService,
        uiHistoryService,
        chatHistoryService,
        imageAttachmentService,
        fileTransferService,
        ownFiles,
      },
      collaborators: {},
      hooks,
      approvals: new CommandApprovals(hooks),
      helpers: new AgentHelpers(),
      pluginTools: new PluginTools(),
      modelBindings: new SessionModelBindings(),
      enabledSkills: new EnabledSkills(skillService),
      selfCorrection: new SelfCorrectionRuntimeManager(),
      passChatTempExportService: new PassChatTempExportService({ groupBySession: true }),
      runs: new Set(),
      doneEmittedForRunIds: new Set(),
      modelAdvice: SERVER_MODEL_ADVICE,
      settings: null,
    };
  }

  /** Carries out one task; settles when the run has really ended. Fails with the run's failure, never for a stop. */
  run(
    context: AgentRunContext,
    input: UserInputPayload,
    signal: AbortSignal,
    startMode: StartMode = 'normal',
  ): Promise<void> {
    return runAgent(this.#runtime, this.#checkpointer, { context, input, signal, startMode });
  }

  /** Whether the run itself has published its "done" or "error"; true once for each run. */
  emittedDoneForRun(runId: string | undefined): boolean {
    return runId !== undefined && this.#runtime.doneEmittedForRunIds.delete(runId);
  }

  isAbortError(error: unknown): boolean {
    return isAbortError(error);
  }

  throwIfAborted(signal?: AbortSignal): void {
    abortIfNeeded(signal);
  }

  /** A run in progress keeps its models; its tools and switches follow the new settings. */
  updateSettings(settings: BackendSettings): void {
    this.#runtime.settings = settings;
    const { triggerEngine } = this.#runtime.collaborators;
    // When that fails, the triggers keep their last state; the settings count all the same.
    Promise.try(() =>
      triggerEngine?.reloadFrom(readAutomationBlock(settings.automation).triggers ?? []),
    ).catch(() => undefined);
  }

  /** Until a host gives its own, the headless server's way to its models is told. */
  setModelAdvice(advice: ModelAdvice): void {
    this.#runtime.modelAdvice = advice;
  }

  setEventPublisher(publisher: AgentEventPublisher): void {
    this.#runtime.helpers.setEventPublisher(publisher);
  }

  getEventPublisher(): AgentEventPublisher | null {
    return this.#runtime.helpers.getEventPublisher();
  }

  // Plugin tools

  setPluginTools(tools: readonly PluginTool[]): void {
    this.#runtime.pluginTools.install(tools);
  }

  getPluginToolSchemas(): FunctionTool[] {
    return this.#runtime.pluginTools.getSchemas();
  }

  listPluginTools(): PluginToolStatus[] {
    return this.#runtime.pluginTools.list();
  }

  // Model bindings

  getSessionModelBinding(sessionId: string): SessionModelBinding {
    return this.#runtime.modelBindings.get(sessionId);
  }

  getEffectiveMaxTokensFromBinding(binding: SessionModelBinding): number {
    return getEffectiveMaxTokensFromBinding(binding);
  }

  getEffectiveMaxTokensForSession(sessionId: string): number | undefined {
    const binding = this.#runtime.modelBindings.find(sessionId);
    return binding && getEffectiveMaxTokensFromBinding(binding);
  }

  /** Lets the session choose its models anew, and ends what still audits its run. */
  releaseSessionModelBinding(sessionId: string): void {
    this.#runtime.modelBindings.release(sessionId);
    this.#runtime.selfCorrection.clearSession(sessionId);
  }

  /** The agent-setting profile whose memory file the agent uses. */
  getActiveMemoryProfileId(): string | null {
    return getActiveMemoryProfileId(this.#runtime.settings);
  }

  // Stored conversations

  loadChatSession(sessionId: string): ChatSession | null {
    return this.#runtime.services.chatHistoryService.loadSession(sessionId);
  }

  listStoredChatSessions(): StoredChatSession[] {
    return this.#runtime.services.chatHistoryService.getAllSessions();
  }

  listStoredChatSessionSummaries(): ChatSessionSummary[] {
    return this.#runtime.services.chatHistoryService.getAllSessionSummaries();
  }

  getAllChatHistory(): ChatHistoryEntry[] {
    return getAllChatHistory(this.#runtime.services);
  }

  exportChatSession(sessionId: string): StoredChatSession | null {
    return this.#runtime.services.chatHistoryService.exportSession(sessionId);
  }

  renameChatSession(sessionId: string, title: string): void {
    renameChatSession(this.#runtime.services, sessionId, title);
  }

  deleteChatSession(sessionId: string): Promise<void> {
    return this.deleteChatSessions([sessionId]);
  }

  async deleteChatSessions(sessionIds: readonly string[]): Promise<void> {
    const ids = [...new Set(sessionIds.filter((id) => id.trim() !== ''))];
    for (const id of ids) this.releaseSessionModelBinding(id);
    await deleteSessions(this.#runtime, ids);
  }

  /** Copies a conversation up to and including a message into a new session. */
  branchFromMessage(sourceSessionId: string, messageId: string, branchSessionId: string): BranchResult {
    return branchFromMessage(this.#runtime, sourceSessionId, messageId, branchSessionId);
  }

  /** Removes a message and everything after it from the stored conversation. */
  rollbackToMessage(sessionId: string, messageId: string): RollbackResult {
    return rollbackToMessage(this.#runtime, sessionId, messageId);
  }

  async clearCheckpoint(sessionId: string): Promise<void> {
    await this.#checkpointer.deleteThread(sessionId).catch(() => undefined);
  }

  // Services that the host wires after its start; nothing clears the slot

  setConnectionManager(manager?: AgentCollaborators['connectionManager'] | null): void {
    this.#runtime.collaborators.connectionManager = manager ?? undefined;
  }

  setAutomationManager(manager?: AgentCollaborators['automationManager'] | null): void {
    this.#runtime.collaborators.automationManager = manager ?? undefined;
  }

  setAgentRunLedger(ledger?: AgentCollaborators['agentRunLedger'] | null): void {
    this.#runtime.collaborators.agentRunLedger = ledger ?? undefined;
  }

  setCompoundingStore(store?: AgentCollaborators['compoundingStore'] | null): void {
    this.#runtime.collaborators.compoundingStore = store ?? undefined;
  }

  setOpsService(service?: AgentCollaborators['opsService'] | null): void {
    this.#runtime.collaborators.opsService = service ?? undefined;
  }

  setChangeLedger(ledger?: AgentCollaborators['changeLedger'] | null): void {
    this.#runtime.collaborators.changeLedger = ledger ?? undefined;
  }

  setTriggerEngine(engine?: AgentCollaborators['triggerEngine'] | null): void {
    this.#runtime.collaborators.triggerEngine = engine ?? undefined;
  }

  setAutomationRuns(
    runs: Pick<
      AgentCollaborators,
      'runsInFlight' | 'scheduledTaskHistory' | 'keepsNoSchedule' | 'scheduledTaskRunner'
    >,
  ): void {
    Object.assign(this.#runtime.collaborators, runs);
  }

  setObservability(handle?: AgentCollaborators['observability'] | null): void {
    this.#runtime.collaborators.observability = handle ?? undefined;
  }

  setSessionLogger(logger?: AgentCollaborators['sessionLogger'] | null): void {
    this.#runtime.collaborators.sessionLogger = logger ?? undefined;
  }

  // What the gateway offers to runs

  setFeedbackWaiter(waiter: GatewayHooks['waitForFeedback']): void {
    this.#runtime.hooks.waitForFeedback = waiter;
  }

  setQueuedInsertionProvider(provider: GatewayHooks['queuedInsertionProvider']): void {
    this.#runtime.hooks.queuedInsertionProvider = provider;
  }

  setQueuedInsertionAcknowledger(acknowledger: GatewayHooks['queuedInsertionAcknowledger']): void {
    this.#runtime.hooks.queuedInsertionAcknowledger = acknowledger;
  }

  setQueuedInsertionAvailabilityWaiter(waiter: GatewayHooks['queuedInsertionAvailabilityWaiter']): void {
    this.#runtime.hooks.queuedInsertionAvailabilityWaiter = waiter;
  }

  setQueuedInsertionEnqueuer(enqueuer: GatewayHooks['queuedInsertionEnqueuer']): void {
    this.#runtime.hooks.queuedInsertionEnqueuer = enqueuer;
  }

  setBackgroundExecCommandRegistrar(registrar: GatewayHooks['backgroundExecCommandRegistrar']): void {
    this.#runtime.hooks.backgroundExecCommandRegistrar = registrar;
  }

  setBackgroundExecCommandCompleter(completer: GatewayHooks['backgroundExecCommandCompleter']): void {
    this.#runtime.hooks.backgroundExecCommandCompleter = completer;
  }

  setUnfinishedBackgroundExecCommandProvider(
    provider: GatewayHooks['unfinishedBackgroundExecCommandProvider'],
  ): void {
    this.#runtime.hooks.unfinishedBackgroundExecCommandProvider = provider;
  }

  setBackgroundFileTransferRegistrar(registrar: GatewayHooks['backgroundFileTransferRegistrar']): void {
    this.#runtime.hooks.backgroundFileTransferRegistrar = registrar;
  }

  setBackgroundFileTransferCompleter(completer: GatewayHooks['backgroundFileTransferCompleter']): void {
    this.#runtime.hooks.backgroundFileTransferCompleter = completer;
  }

  setUnfinishedBackgroundFileTransferProvider(
    provider: GatewayHooks['unfinishedBackgroundFileTransferProvider'],
  ): void {
    this.#runtime.hooks.unfinishedBackgroundFileTransferProvider = provider;
  }
}
