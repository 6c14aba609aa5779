import { isDeepStrictEqual } from 'node:util';
import { withoutRunStamps } from '@tovrel/shared/automation/automation.ts';
import { readAutomationBlock } from '@tovrel/shared/automation/readAutomationBlock.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';

/** Whether two documents are the same but for when playbooks, tasks and triggers ran, and when a profile saved itself after that. */
export function differOnlyInStamps(a: BackendSettings, b: BackendSettings): boolean {
  return isDeepStrictEqual(withoutStamps(a), withoutStamps(b));
}

function withoutStamps({ automation, agentSettings, ...rest }: BackendSettings) {
  const { playbooks, scheduledTasks, triggers } = readAutomationBlock(automation);
  return {
    ...rest,
    automation: {
      ...automation,
      playbooks: playbooks.map(withoutRunStamps),
      scheduledTasks: scheduledTasks.map(withoutRunStamps),
      triggers: triggers?.map(withoutRunStamps),
    },
    agentSettings: {
      ...agentSettings,
      profiles: agentSettings.profiles.map((profile) => ({ ...profile, updatedAt: 0 })),
    },
  };
}
