/*
 * Connects an agent to one notifications object by giving it ten callbacks, for queued insertions,
 * background commands and background file transfers. The function keeps nothing itself: later
 * calls from the agent go straight through to that object.
 */
import type { AgentRunNotifications } from './AgentRunNotifications.ts';
import type { GatewayAgent } from './GatewayAgent.ts';

/** Lets the agent's runs queue notices, hear of them, and report the work that they leave running. */
export function offerNotifications(agent: GatewayAgent, notifications: AgentRunNotifications): void {
  // The arrow functions keep `this` on the notifications object, which a bare method reference
  // would lose. They return the method's own result, so a promise reaches the agent as it is.
  agent.setQueuedInsertionProvider((...args) => notifications.peekQueuedInsertions(...args));
  agent.setQueuedInsertionAcknowledger((...args) => notifications.acknowledgeQueuedInsertions(...args));
  agent.setQueuedInsertionAvailabilityWaiter((...args) => notifications.waitForQueuedInsertion(...args));
  agent.setQueuedInsertionEnqueuer((...args) => notifications.enqueueQueuedInsertion(...args));
  agent.setBackgroundExecCommandRegistrar((...args) => notifications.registerBackgroundExecCommand(...args));
  agent.setBackgroundExecCommandCompleter((...args) => notifications.completeBackgroundExecCommand(...args));
  agent.setUnfinishedBackgroundExecCommandProvider((...args) =>
    notifications.consumeUnfinishedBackgroundExecCommands(...args),
  );
  agent.setBackgroundFileTransferRegistrar((...args) =>
    notifications.registerBackgroundFileTransfer(...args),
  );
  agent.setBackgroundFileTransferCompleter((...args) =>
    notifications.completeBackgroundFileTransfer(...args),
  );
  agent.setUnfinishedBackgroundFileTransferProvider((...args) =>
    notifications.consumeUnfinishedBackgroundFileTransfers(...args),
  );
}
