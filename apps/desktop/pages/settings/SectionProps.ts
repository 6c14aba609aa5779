import type { AppStore } from '../stores/AppStore.ts';
import type { SettingsDrafts } from './SettingsDrafts.ts';

/** What the frame hands to the section that it shows. */
export interface SectionProps {
  store: AppStore;
  drafts: SettingsDrafts;
}
