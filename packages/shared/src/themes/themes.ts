/** A terminal colour scheme, from which a window takes all its colours. Each colour is a CSS colour text. */
export interface TerminalScheme {
  name: string;
  foreground: string;
  background: string;
  cursor: string;
  cursorAccent?: string;
  selection?: string;
  selectionForeground?: string;
  /** Sixteen, in the order of `COLOR_NAMES`. */
  colors: string[];
}

export interface AppTheme {
  id: string;
  name: string;
  terminal: TerminalScheme;
}

export const COLOR_NAMES = [
  'black',
  'red',
  'green',
  'yellow',
  'blue',
  'magenta',
  'cyan',
  'white',
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const;

export const Tovrel_DARK: TerminalScheme = {
  name: 'Tovrel Dark',
  foreground: '#e6e6e9',
  background: '#0d0d0f',
  cursor: '#e6e6e9',
  colors: [
    ...['#1a1a1e', '#f87171', '#4ade80', '#facc15', '#60a5fa', '#c084fc', '#22d3ee', '#a1a1aa'],
    ...['#3f3f46', '#fca5a5', '#86efac', '#fde047', '#93c5fd', '#d8b4fe', '#67e8f9', '#f4f4f5'],
  ],
};

export const Tovrel_LIGHT: TerminalScheme = {
  name: 'Tovrel Light',
  foreground: '#1a1a1e',
  background: '#ffffff',
  cursor: '#1a1a1e',
  colors: [
    ...['#1a1a1e', '#dc2626', '#16a34a', '#ca8a04', '#2563eb', '#9333ea', '#0891b2', '#71717a'],
    ...['#52525b', '#ef4444', '#22c55e', '#eab308', '#3b82f6', '#a855f7', '#06b6d4', '#18181b'],
  ],
};

export const BUILTIN_THEMES: readonly [dark: AppTheme, light: AppTheme] = [
  { id: 'tovrel-dark', name: 'Dark', terminal: Tovrel_DARK },
  { id: 'tovrel-light', name: 'Light', terminal: Tovrel_LIGHT },
];

/** Ids under which earlier releases stored a light theme. */
const LEGACY_LIGHT_ID = /korvash-light|default light/i;

/** The theme that an id names. The user's own schemes come first; an id that names nothing is the dark theme. */
export function resolveTheme(themeId: string, customThemes: readonly TerminalScheme[] = []): AppTheme {
  const custom = customThemes.find(({ name }) => name === themeId);
  if (custom) return { id: custom.name, name: custom.name, terminal: custom };
  const [dark, light] = BUILTIN_THEMES;
  return BUILTIN_THEMES.find(({ id }) => id === themeId) ?? (LEGACY_LIGHT_ID.test(themeId) ? light : dark);
}
