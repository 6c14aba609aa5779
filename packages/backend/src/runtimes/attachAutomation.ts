import { AutomationManager } from '../services/automation/AutomationManager.ts';
import type { Services } from './buildServices.ts';
import { settingsAccess } from './settingsAccess.ts';

export type Automation = ReturnType<typeof attachAutomation>;

/** Builds the automation catalogue and hands it to the agent. */
export function attachAutomation(services: Services) {
  const automationManager = new AutomationManager(settingsAccess(services));
  services.agentService.setAutomationManager(automationManager);
  return { automationManager };
}
