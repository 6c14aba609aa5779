import type { ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import type { AgentRun } from '../run/AgentRun.ts';

/**
 * Builds what one tool call sees of the system. What the call leaves running reports to the run that started it, also
 * when that run is over.
 */
export function createExecutionContext(run: AgentRun, messageId: string): ToolExecutionContext {
  const { runtime, sessionId, agentRunId } = run;
  const { services, collaborators, settings, hooks } = runtime;
  const connections = settings?.connections;
  const bind = <Work extends { originAgentRunId?: string }>(
    hook: ((sessionId: string, work: Work) => void) | undefined,
  ) =>
    hook &&
    ((work: Work) => hook(sessionId, { ...work, originAgentRunId: work.originAgentRunId ?? agentRunId }));
  const waiter = hooks.queuedInsertionAvailabilityWaiter;
  return {
    ...collaborators,
    sessionId,
    messageId,
    terminalService: services.terminalService,
    fileTransferService: services.fileTransferService,
    sendEvent: (_sessionId, event) => run.publish(event),
    waitForFeedback: hooks.waitForFeedback,
    commandPolicyService: services.commandPolicyService,
    commandPolicyMode: settings?.commandPolicyMode ?? 'smart',
    agentRunId,
    savedSshConnections: connections?.ssh ?? [],
    savedWinrmConnections: connections?.winrm ?? [],
    savedSerialConnections: connections?.serial ?? [],
    savedProxies: connections?.proxies ?? [],
    savedTunnels: connections?.tunnels ?? [],
    waitForQueuedInsertion:
      waiter &&
      (async (signal) => (agentRunId ? ((await waiter(sessionId, agentRunId, signal)) ?? false) : false)),
    enqueueQueuedInsertion: bind(hooks.queuedInsertionEnqueuer),
    registerBackgroundExecCommand: bind(hooks.backgroundExecCommandRegistrar),
    completeBackgroundExecCommand: bind(hooks.backgroundExecCommandCompleter),
    registerBackgroundFileTransfer: bind(hooks.backgroundFileTransferRegistrar),
    completeBackgroundFileTransfer: bind(hooks.backgroundFileTransferCompleter),
    onSecretStored: (value) => void run.storedSecrets.add(value),
    signal: run.signal,
  };
}
