import { Cpu, type LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import type { SettingsSectionId } from '../stores/windows/Overlays.ts';
import { ModelsSection } from './models/ModelsSection.tsx';
import type { SectionProps } from './SectionProps.ts';

export interface SettingsSection {
  id: SettingsSectionId;
  icon: LucideIcon;
  label(texts: AppStore['i18n']['t']['settings']): string;
  /** Draws one or more `Section`s of the kit; the frame puts them into its column. */
  Content: ComponentType<SectionProps>;
  /** Reads what the section shows anew, each time that it becomes the current one. */
  load?(store: AppStore): Promise<unknown>;
}

/** The upper group of the navigation, in its order. */
// biome-ignore format: a table, one section a line
export const APPLICATION_SECTIONS: readonly SettingsSection[] = [
];

/** The lower group: what an agent setting saves and restores. */
// biome-ignore format: a table, one section a line
export const AGENT_SECTIONS: readonly SettingsSection[] = [
  { id: 'models', icon: Cpu, label: (t) => t.model, Content: ModelsSection },
];
