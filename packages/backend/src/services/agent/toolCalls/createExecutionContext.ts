import type { ChatToolCall } from '@tovrel/shared/chat/chatMessages.ts';
import type { BackgroundReports, ToolExecutionContext } from '../../AgentHelper/ToolExecutionContext.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { forgetSecrets } from '../sessions/forgetSecrets.ts';

/** What leaves something in a shell on which the next command may rely. */
const TYPING_TOOLS = new Set(['exec_command', 'write_stdin', 'run_fleet_command']);

/** Builds what one tool call sees of the system. */
export function createExecutionContext(run: AgentRun, messageId: string): ToolExecutionContext {
  const { runtime, sessionId, agentRunId } = run;
  const { services, collaborators, settings, hooks, approvals } = runtime;
  const connections = settings?.connections;
  const waiter = hooks.queuedInsertionAvailabilityWaiter;
  return {
    ...collaborators,
    sessionId,
    messageId,
    terminalService: services.terminalService,
    hasUsedTab: ({ id, title }) => {
      const answered = new Set(run.messages.map(({ data }) => data.tool_call_id));
      const calls = run.messages.flatMap(({ data }) => data.tool_calls ?? []);
      const hasTyped = ({ id: callId, name, args }: ChatToolCall) =>
        answered.has(callId) &&
        TYPING_TOOLS.has(name) &&
        [id, title].some((tab) => Object.values(args).flat().includes(tab));
      return calls.some(hasTyped);
    },
    fileTransferService: services.fileTransferService,
    ownFiles: services.ownFiles,
    sendEvent: (_sessionId, event) => run.publish(event),
    waitForFeedback: hooks.waitForFeedback,
    commandPolicyService: {
      evaluate: (...line) => services.commandPolicyService.evaluate(...line),
      requestApproval: (request) => approvals.request(request),
    },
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
    background: createBackgroundReports(runtime, sessionId, agentRunId),
    onSecretStored: (value) => {
      run.storedSecrets.add(value);
      // At once, because the process may end before the run does.
      forgetSecrets(runtime, sessionId, run.storedSecrets);
    },
    signal: run.signal,
  };
}

/** What a call leaves running reports to the run that started it, also when that run is over. */
function createBackgroundReports(
  { hooks, helpers }: AgentRuntime,
  sessionId: string,
  agentRunId: string | undefined,
): BackgroundReports {
  const bind = <Work extends { originAgentRunId?: string }>(
    hook: ((sessionId: string, work: Work) => void) | undefined,
  ) =>
    hook &&
    ((work: Work) => hook(sessionId, { ...work, originAgentRunId: work.originAgentRunId ?? agentRunId }));
  return {
    enqueueQueuedInsertion: bind(hooks.queuedInsertionEnqueuer),
    registerBackgroundExecCommand: bind(hooks.backgroundExecCommandRegistrar),
    completeBackgroundExecCommand: bind(hooks.backgroundExecCommandCompleter),
    sendEvent: (event) => helpers.sendEvent(sessionId, event),
    registerBackgroundFileTransfer: bind(hooks.backgroundFileTransferRegistrar),
    completeBackgroundFileTransfer: bind(hooks.backgroundFileTransferCompleter),
  };
}
