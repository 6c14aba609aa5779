import { logger } from '@tovrel/shared/util/logger.ts';
import { attachAutomation } from './attachAutomation.ts';
import { attachObservability } from './attachObservability.ts';
import { attachOperations } from './attachOperations.ts';
import type { Services } from './buildServices.ts';
import type { Edges } from './Edges.ts';
import { equipAgent } from './equipAgent.ts';

/** Builds what stands around terminals and agent, and hands it to both. */
export function attachWings(services: Services, edges: Edges = {}) {
  const { agentRunLedger } = equipAgent(services);
  const automation = attachAutomation(services, edges);
  const { automationManager } = automation;
  const opsService = attachOperations(services);
  attachObservability(services, { automationManager, agentRunLedger, opsService });
  // What the last run deleted just before its end still takes room.
  const room = services.chatHistoryService.shrink();
  logger(services.name).inBackground('Giving the room of deleted chats back', room);
  // Last: a due task may need any of them.
  automation.scheduler.start();
  return { automation, agentRunLedger };
}
