import type { AgentEventSender } from '@tovrel/shared/chat/agentEvents.ts';
import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyMode } from '@tovrel/shared/tools/commandPolicy.ts';

export interface CommandApprovalRequest {
  sessionId: string;
  messageId: string;
  command: string;
  toolName: string;
  /** Where the command would run: the same words are harmless on one machine and a disaster on another. */
  tabName?: string;
  sendEvent: AgentEventSender;
  signal?: AbortSignal;
}

/** What the tools need of the command policy. */
export interface CommandPolicy {
  /** Decides over a line for a shell on `os`. With a control character in it, it is one that may run anything. */
  evaluate(command: string, mode: CommandPolicyMode, os?: LineSystem): Promise<CommandPolicyDecision>;
  /** Answers true only when the user allowed the command; fails with "AbortError" when the run is stopped. */
  requestApproval(request: CommandApprovalRequest): Promise<boolean>;
}
