import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { EditedFile } from '@tovrel/backend/util/disk/EditedFile.ts';
import { parseJsonFile } from '@tovrel/backend/util/disk/parseJsonFile.ts';
import type { OpenPath } from '@tovrel/backend/util/disk/requireOpenPath.ts';
import { hexToRgb } from '@tovrel/shared/themes/colors.ts';
import { COLOR_NAMES, type TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

const log = logger('ThemeConfigStore');

/** The colour schemes that the user keeps in a file of their own. */
export class ThemeConfigStore {
  readonly file: EditedFile;
  readonly loaded = new Listeners();
  readonly #openPath: OpenPath;
  #themes: TerminalScheme[] = [];

  constructor(storeDir: string, openPath: OpenPath) {
    this.file = new EditedFile(join(storeDir, 'custom-themes.json'));
    this.#openPath = openPath;
  }

  getCustomThemesPath(): string {
    return this.file.path;
  }

  /** As they were last loaded. */
  getCustomThemes(): TerminalScheme[] {
    return this.#themes;
  }

  /** Those that are whole, also when the file says something of others that nobody can read. */
  async loadCustomThemes(): Promise<TerminalScheme[]> {
    this.#themes = [];
    log.attempt('Loading the custom themes', undefined, () =>
      this.file.read((text) => {
        const entries = text.trim() === '' ? [] : parseJsonFile(text);
        this.#themes = normalizeThemeList(entries);
        const fault = findThemeFault(entries);
        if (fault) throw new Error(fault);
      }),
    );
    this.loaded.notify();
    return this.#themes;
  }

  async openCustomThemeFile(): Promise<void> {
    if (!existsSync(this.file.path)) this.file.write('[]\n');
    await this.#openPath(this.file.path);
  }
}

/** The complete schemes of a parsed file, in its order. */
export function normalizeThemeList(raw: unknown): TerminalScheme[] {
  if (!Array.isArray(raw)) return [];
  return raw.filter((entry) => isPlainObject(entry) && !findSchemeFault(entry)).map(readScheme);
}

/** What is wrong with the first entry that cannot be used; nothing when all can. */
export function findThemeFault(raw: unknown): string | undefined {
  if (!Array.isArray(raw)) return 'The file must hold a list of themes.';
  const faults = raw.map((entry, index) => {
    const fault = isPlainObject(entry) ? findSchemeFault(entry) : 'is no object';
    return fault && `Theme ${index + 1} ${fault}.`;
  });
  return faults.find(Boolean);
}

const OPTIONAL_COLORS = ['cursorAccent', 'selection', 'selectionForeground'] as const;

const COLOR = /^\s*(#([\da-f]{3,4}){1,2}|[a-z]+(\(.+\))?)\s*$/i;

function findSchemeFault(entry: PlainObject): string | undefined {
  const { name, foreground, background, cursor, colors } = entry;
  if (typeof name !== 'string' || !name.trim()) return 'has no name';
  const listed = Array.isArray(colors) ? colors : [];
  const needed = { foreground, background, cursor };
  const all = [
    ...Object.entries(needed),
    ...COLOR_NAMES.map((color, index) => [`the colour ${color}`, listed[index]]),
    ...OPTIONAL_COLORS.map((field) => [field, entry[field]]).filter(([, color]) => color),
  ];
  const fault = all.find(([, color]) => !COLOR.test(String(color || '')));
  if (fault) {
    const [place, color] = fault;
    return `("${name}") ${color ? `names no colour as ${place}: ${color}` : `lacks ${place}`}`;
  }
  // Every surface is made of it, and only this form is surely a colour that covers what lies below.
  if (hexToRgb(String(background).trim())) return undefined;
  return `("${name}") has a background that is not written as #rrggbb: ${background}`;
}

function readScheme(entry: PlainObject): TerminalScheme {
  const required = (field: string) => String(entry[field]).trim();
  const optional = OPTIONAL_COLORS.filter((field) => entry[field]).map((field) => [
    field,
    String(entry[field]),
  ]);
  return {
    name: required('name'),
    foreground: required('foreground'),
    background: required('background'),
    cursor: required('cursor'),
    ...Object.fromEntries(optional),
    colors: (entry.colors as unknown[]).slice(0, COLOR_NAMES.length).map(String),
  };
}
