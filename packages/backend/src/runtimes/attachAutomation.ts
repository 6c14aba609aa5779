import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { AutomationManager } from '../services/automation/AutomationManager.ts';
import { CHANGE_LEDGER_FILE_NAME, ChangeLedger } from '../services/automation/playbooks/changeLedger.ts';
import { BusyMachines } from '../services/automation/scheduler/BusyMachines.ts';
import { leavesMachinesFree } from '../services/automation/scheduler/executeScheduledTask.ts';
import { reportSkippedTask, runScheduledTask } from '../services/automation/scheduler/runScheduledTask.ts';
import { SchedulerService } from '../services/automation/scheduler/SchedulerService.ts';
import { markUnfinishedRuns } from '../services/automation/targets/markUnfinishedRuns.ts';
import { RUN_JOURNAL_FILE_NAME, RunJournal } from '../services/automation/targets/RunJournal.ts';
import { RunsInFlight } from '../services/automation/targets/RunsInFlight.ts';
import { createTriggerActions } from '../services/automation/triggers/createTriggerActions.ts';
import { createTriggerRuntime } from '../services/automation/triggers/createTriggerRuntime.ts';
import { FireStamps } from '../services/automation/triggers/FireStamps.ts';
import type { TriggerEngine } from '../services/automation/triggers/TriggerEngine.ts';
import { flattenSnapshot } from '../services/sre/MetricPoint.ts';
import type { Services } from './buildServices.ts';
import type { Edges } from './Edges.ts';
import { settingsAccess } from './settingsAccess.ts';

const log = logger('scheduler');

export type Automation = ReturnType<typeof attachAutomation>;

/** Builds the catalogue, the change ledger, the triggers and the scheduler, which its caller starts. */
export function attachAutomation(services: Services, { natsBus, onTaskDue }: Edges) {
  const { agentService, terminalService, resourceMonitorService, resources, storeDir } = services;
  const settings = settingsAccess(services);
  const automationManager = new AutomationManager(settings);
  agentService.setAutomationManager(automationManager);

  const changeLedger = new ChangeLedger({ filePath: join(storeDir, CHANGE_LEDGER_FILE_NAME) });
  resources.defer(() => changeLedger.close());
  changeLedger.markStaleChangesAborted();
  agentService.setChangeLedger(changeLedger);

  const journal = new RunJournal(join(storeDir, RUN_JOURNAL_FILE_NAME));
  log.attempt('Marking unfinished runs', undefined, () => markUnfinishedRuns(automationManager, journal));
  const runsInFlight = new RunsInFlight(journal);
  const runnerDeps = { terminalService, automationManager, getSettings: settings.getSettings, runsInFlight };
  const triggerEngine: TriggerEngine = createTriggerRuntime({
    ...createTriggerActions(runnerDeps, changeLedger),
    automationManager,
    terminalService,
    monitorService: resourceMonitorService,
    flattenSnapshot,
    natsBus,
    onFired: () => fireStamps.saveSoon(),
  });
  const fireStamps = resources.use(new FireStamps(automationManager, triggerEngine));
  agentService.setTriggerEngine(triggerEngine);

  const taskDeps = {
    ...runnerDeps,
    busyMachines: new BusyMachines(),
    onLog: printTaskLine,
  };
  const scheduler: SchedulerService = new SchedulerService({
    getTasks: () => automationManager.listScheduledTasks(),
    run: (task) => runScheduledTask(taskDeps, scheduler, task),
    canJoin: (task) => leavesMachinesFree(taskDeps, task),
    ...(onTaskDue
      ? { onDue: onTaskDue }
      : {
          onSkip: (task, reason) => reportSkippedTask(scheduler, task, reason),
          onMinute: (minute) => triggerEngine.fire_schedule(minute),
        }),
  });
  resources.defer(() => scheduler.stop());
  agentService.setAutomationRuns({
    runsInFlight,
    scheduledTaskHistory: scheduler.history,
    keepsNoSchedule: onTaskDue !== undefined,
    scheduledTaskRunner: (task) => scheduler.runNow(task),
  });

  /** Starts nothing more, and resolves when the runs under way are interrupted and have their records. */
  const stop = async () => {
    scheduler.stop();
    await Promise.all([runsInFlight.stop(), natsBus?.close()]);
    fireStamps.save();
  };
  return { automationManager, changeLedger, triggerEngine, scheduler, stop };
}

/** The runner's lines come with their prefix. */
function printTaskLine(line: string): void {
  log.info(line.replace('[scheduler] ', ''));
}
