/*
 * Joins the connection manager's sections into one frozen list and answers two lookups on it: the
 * definition for an id, and the display name for a label key. The order of the list also decides
 * the fallback, so an unknown id leads to ssh as long as ssh stands first. Id and label key are
 * separate things: the proxies section has the id 'proxies' but the label key 'proxy'.
 */
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { en } from '../shell/i18n/translations.ts';
import type { ConnectionManagerSectionDefinition } from './SectionDefinition.ts';
import { groups } from './sections/groups.ts';
import { playbooks } from './sections/playbooks.ts';
import { proxies } from './sections/proxies.ts';
import { scheduledTasks } from './sections/scheduledTasks.ts';
import { scripts } from './sections/scripts.ts';
import { serial } from './sections/serial.ts';
import { ssh } from './sections/ssh.ts';
import { templates } from './sections/templates.ts';
import { triggers } from './sections/triggers.ts';
import { tunnels } from './sections/tunnels.ts';
import { winrm } from './sections/winrm.ts';

/** In the order of the navigation. */
export const CONNECTION_MANAGER_SECTIONS: readonly ConnectionManagerSectionDefinition[] = Object.freeze([
  ssh,
  winrm,
  serial,
  groups,
  scripts,
  scheduledTasks,
  templates,
  playbooks,
  triggers,
  proxies,
  tunnels,
]);

/** The section with this id, else the first. */
export function getConnectionManagerSectionDefinition(section: string): ConnectionManagerSectionDefinition {
  return CONNECTION_MANAGER_SECTIONS.find(({ id }) => id === section) ?? CONNECTION_MANAGER_SECTIONS[0];
}

/** The section's name in the table's language, else in English, else its key. */
export function connectionNavLabel(
  { labelKey }: { labelKey: string },
  table: { connections?: object },
): string {
  const labelIn = (texts: unknown) => trimmedText(asRecord(texts)[labelKey]);
  // With || an empty text is passed over just like an absent one, so the label does not come out
  // blank.
  return labelIn(table.connections) || labelIn(en.connections) || labelKey;
}
