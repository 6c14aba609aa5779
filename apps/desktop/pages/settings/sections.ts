/*
 * Two constant tables from which the settings window takes its sections, in the order in which the
 * rows stand. A row ties an id to an icon, a label and the component that draws the section. The
 * tables are built once, when the module loads, so whatever depends on the running app comes in
 * later as an argument: the label is picked from the texts passed to it, the component gets
 * `SectionProps`, and `load` gets the store. Tools and memory are the two rows with a `load`; the
 * others leave it out.
 */
import {
  Bell,
  BookOpen,
  Cloud,
  Cpu,
  Database,
  DollarSign,
  GitBranch,
  Info,
  KeyRound,
  type LucideIcon,
  Palette,
  Phone,
  Puzzle,
  ScrollText,
  Settings,
  Shield,
  Workflow,
  Wrench,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import type { SettingsSectionId } from '../stores/windows/Overlays.ts';
import { GatewaySection } from './gateway/GatewaySection.tsx';
import { GeneralSection } from './general/GeneralSection.tsx';
import { ThemeSection } from './general/ThemeSection.tsx';
import { MemorySection } from './memory/MemorySection.tsx';
import { ModelsSection } from './models/ModelsSection.tsx';
import { CloudPanel } from './operations/CloudPanel.tsx';
import { CostPanel } from './operations/CostPanel.tsx';
import { AlertsPanel, OncallPanel } from './operations/channelPanels.tsx';
import { PellamarPanel } from './operations/PellamarPanel.tsx';
import { PluginSettingsPanel } from './operations/PluginSettingsPanel.tsx';
import { RunLedgerPanel } from './operations/RunLedgerPanel.tsx';
import type { SectionProps } from './SectionProps.ts';
import { SecuritySection } from './security/SecuritySection.tsx';
import { SkillsSection } from './skills/SkillsSection.tsx';
import { ToolsSection } from './ToolsSection.tsx';
import { VersionSection } from './VersionSection.tsx';
import { WorkflowSection } from './WorkflowSection.tsx';

/**
 * One row of the tables below. `Content` is given `SectionProps` and nothing else, so a component
 * that requires further props does not fit into a row.
 */
export interface SettingsSection {
  /**
   * The compiler rejects an id outside `SettingsSectionId`, but the array type demands neither a
   * row for every id nor that an id occurs once.
   */
  id: SettingsSectionId;
  /**
   * The component itself and not a drawn element, so the place that draws it still chooses its
   * props.
   */
  icon: LucideIcon;
  /**
   * A function, because a string would be fixed at module load. The key it reads need not equal
   * the id: `models` reads `t.model`.
   */
  label(texts: AppStore['i18n']['t']['settings']): string;
  /** Draws one or more `Section`s of the kit; the frame puts them into its column. */
  Content: ComponentType<SectionProps>;
  /** Reads what the section shows anew, each time that it becomes the current one. */
  load?(store: AppStore): Promise<unknown>;
}

/** The upper group of the navigation, in its order. */
// biome-ignore format: a table, one section a line
export const APPLICATION_SECTIONS: readonly SettingsSection[] = [
  { id: 'general', icon: Settings, label: (t) => t.general, Content: GeneralSection },
  { id: 'theme', icon: Palette, label: (t) => t.theme, Content: ThemeSection },
  { id: 'accessTokens', icon: KeyRound, label: (t) => t.accessTokens, Content: GatewaySection },
  { id: 'runLedger', icon: ScrollText, label: (t) => t.runLedger, Content: RunLedgerPanel },
  { id: 'cost', icon: DollarSign, label: (t) => t.cost, Content: CostPanel },
  { id: 'alerts', icon: Bell, label: (t) => t.alerts, Content: AlertsPanel },
  { id: 'oncall', icon: Phone, label: (t) => t.oncall, Content: OncallPanel },
  { id: 'cloud', icon: Cloud, label: (t) => t.cloud, Content: CloudPanel },
  { id: 'pellamar', icon: Workflow, label: (t) => t.pellamar, Content: PellamarPanel },
  { id: 'plugins', icon: Puzzle, label: (t) => t.plugins, Content: PluginSettingsPanel },
  { id: 'version', icon: Info, label: (t) => t.version, Content: VersionSection },
];

/** The lower group: what an agent setting saves and restores. */
// biome-ignore format: a table, one section a line
export const AGENT_SECTIONS: readonly SettingsSection[] = [
  { id: 'security', icon: Shield, label: (t) => t.security, Content: SecuritySection },
  { id: 'tools', icon: Wrench, label: (t) => t.tools, Content: ToolsSection, load: (store) => store.loadTools() },
  { id: 'skills', icon: BookOpen, label: (t) => t.skills, Content: SkillsSection },
  { id: 'memory', icon: Database, label: (t) => t.memory, Content: MemorySection, load: (store) => store.loadMemory() },
  { id: 'workflow', icon: GitBranch, label: (t) => t.workflow, Content: WorkflowSection },
  { id: 'models', icon: Cpu, label: (t) => t.model, Content: ModelsSection },
];
