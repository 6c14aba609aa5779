import { attachAutomation } from './attachAutomation.ts';
import { attachObservability } from './attachObservability.ts';
import { attachOperations } from './attachOperations.ts';
import type { Services } from './buildServices.ts';
import { equipAgent } from './equipAgent.ts';

/** Builds what stands around terminals and agent, and hands it to both. */
export function attachWings(services: Services) {
  const { agentRunLedger } = equipAgent(services);
  const { automationManager } = attachAutomation(services);
  attachOperations(services);
  attachObservability(services, { automationManager, agentRunLedger });
  return { agentRunLedger };
}
