import type { AppStore } from '../stores/AppStore.ts';
import type { ConnectionManagerSectionDefinition } from './SectionDefinition.ts';

/** Opens the saved connection in a tab, which gets the keys. */
export function openEntry(
  store: AppStore,
  { open }: Pick<ConnectionManagerSectionDefinition, 'open'>,
  id: string,
): void {
  store.closeOverlay();
  store.pickTerminal(open?.(store, id) ?? null);
}
