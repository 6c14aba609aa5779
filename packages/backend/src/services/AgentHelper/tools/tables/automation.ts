import { importPutty, importPuttySchema } from '../automation/importPutty.ts';
import { manageChange, manageChangeSchema } from '../automation/manageChange.ts';
import { manageDeviceMemory, manageDeviceMemorySchema } from '../automation/manageDeviceMemory.ts';
import { manageGroup, manageGroupSchema } from '../automation/manageGroup.ts';
import { managePlaybook, managePlaybookSchema } from '../automation/managePlaybook.ts';
import { manageScheduledTask, manageScheduledTaskSchema } from '../automation/manageScheduledTask.ts';
import { manageScript, manageScriptSchema } from '../automation/manageScript.ts';
import { manageTemplate, manageTemplateSchema } from '../automation/manageTemplate.ts';
import { manageTrigger, manageTriggerSchema } from '../automation/manageTrigger.ts';
import { runPlaybook, runPlaybookSchema } from '../automation/runPlaybook.ts';
import { implement, type ToolTable } from './ToolTable.ts';

/** The tools for scripts, templates, playbooks, changes, schedules and triggers. */
export const automationTools = {
  manage_device_memory: implement(manageDeviceMemorySchema, manageDeviceMemory),
  manage_script: implement(manageScriptSchema, manageScript),
  manage_group: implement(manageGroupSchema, manageGroup),
  manage_scheduled_task: implement(manageScheduledTaskSchema, manageScheduledTask),
  manage_template: implement(manageTemplateSchema, manageTemplate),
  import_putty: implement(importPuttySchema, importPutty),
  manage_playbook: implement(managePlaybookSchema, managePlaybook),
  run_playbook: implement(runPlaybookSchema, runPlaybook),
  manage_change: implement(manageChangeSchema, manageChange),
  manage_trigger: implement(manageTriggerSchema, manageTrigger),
} satisfies ToolTable;
