import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import type { AutomationManager } from './AutomationManager.ts';
import type { ChangeLedger } from './playbooks/changeLedger.ts';
import type { RunHistoryStore } from './scheduler/RunHistoryStore.ts';
import type { RunNowResult } from './scheduler/SchedulerService.ts';
import type { RunsInFlight } from './targets/RunsInFlight.ts';
import type { TriggerEngine } from './triggers/TriggerEngine.ts';

/** What automation hands to the agent, under the names by which tools find it in their context. */
export interface AutomationCollaborators {
  automationManager?: AutomationManager;
  changeLedger?: ChangeLedger;
  triggerEngine?: Pick<TriggerEngine, 'reloadFrom' | 'listFires'>;
  runsInFlight?: RunsInFlight;
  scheduledTaskHistory?: Omit<RunHistoryStore, 'begin' | 'record' | 'skip' | 'clear'>;
  /** The desktop runs tasks only when asked, and fires no triggers of the kinds schedule and webhook. */
  keepsNoSchedule?: boolean;
  scheduledTaskRunner?: (task: ScheduledTask) => Promise<RunNowResult>;
}
