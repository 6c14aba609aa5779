import type { SettingsPatch } from './settings.ts';
import { DEFAULT_COMMAND_DRAFT_SHORTCUT } from './shortcuts.ts';

export const UI_SETTINGS_SCHEMA_VERSION = 1;

export const PANEL_TAB_DISPLAY_MODE_VALUES = ['auto', 'expanded', 'select'] as const;
export type PanelTabDisplayMode = (typeof PANEL_TAB_DISPLAY_MODE_VALUES)[number];
export const DEFAULT_PANEL_TAB_DISPLAY_MODE: PanelTabDisplayMode = 'auto';

export const CHAT_DISPLAY_MODES = ['classic', 'seamless'] as const;
export type ChatDisplayMode = (typeof CHAT_DISPLAY_MODES)[number];

export interface TerminalViewSettings {
  fontSize: number;
  lineHeight: number;
  /** Lines. */
  scrollback: number;
  cursorStyle: 'block' | 'underline' | 'bar';
  cursorBlink: boolean;
  copyOnSelect: boolean;
  rightClickToPaste: boolean;
  commandDraftShortcut: string;
}

/** What only the windows use; a document of its own beside the backend's settings. */
export interface UiSettings {
  uiSchemaVersion: number;
  /** The windows offer "en" and "zh-CN". */
  language: string;
  themeId: string;
  terminal: TerminalViewSettings;
  panelTabs: { displayMode: PanelTabDisplayMode };
  /** Empty for the active model profile. */
  commandDraft: { profileId: string };
  chat: { displayMode: ChatDisplayMode };
  runtime: { preventSleepWhileRunning: boolean };
  /** The machines whose monitor is switched on, by their source keys. */
  monitorEnabledSources?: string[];
}

export type UiSettingsPatch = SettingsPatch<UiSettings>;

export const DEFAULT_UI_SETTINGS: UiSettings = {
  uiSchemaVersion: UI_SETTINGS_SCHEMA_VERSION,
  language: 'en',
  themeId: 'korvash-dark',
  terminal: {
    fontSize: 14,
    lineHeight: 1.2,
    scrollback: 5000,
    cursorStyle: 'block',
    cursorBlink: true,
    copyOnSelect: true,
    rightClickToPaste: true,
    commandDraftShortcut: DEFAULT_COMMAND_DRAFT_SHORTCUT,
  },
  panelTabs: { displayMode: DEFAULT_PANEL_TAB_DISPLAY_MODE },
  commandDraft: { profileId: '' },
  chat: { displayMode: 'classic' },
  runtime: { preventSleepWhileRunning: true },
};
