import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { OpenPath } from '@tovrel/backend/util/disk/requireOpenPath.ts';
import { COLOR_NAMES, type TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

const log = logger('ThemeConfigStore');

/** The colour schemes that the user keeps in a file of their own. */
export class ThemeConfigStore {
  readonly #storeDir: string;
  readonly #openPath: OpenPath;
  #themes: TerminalScheme[] = [];
  #failure: string | undefined;

  constructor(storeDir: string, openPath: OpenPath) {
    this.#storeDir = storeDir;
    this.#openPath = openPath;
  }

  getCustomThemesPath(): string {
    return join(this.#storeDir, 'custom-themes.json');
  }

  /** As they were last loaded. */
  getCustomThemes(): TerminalScheme[] {
    return this.#themes;
  }

  /** Why the file counted as empty when it was last read. */
  get failure(): string | undefined {
    return this.#failure;
  }

  async loadCustomThemes(): Promise<TerminalScheme[]> {
    const path = this.getCustomThemesPath();
    this.#failure = undefined;
    try {
      const text = existsSync(path) ? (await readFile(path, 'utf8')).trim() : '';
      this.#themes = text === '' ? [] : normalizeThemeList(JSON.parse(text));
    } catch (error) {
      log.warn('Failed to load custom themes:', error);
      this.#failure = `${path} cannot be read: ${messageOf(error)}`;
      this.#themes = [];
    }
    return this.#themes;
  }

  async openCustomThemeFile(): Promise<void> {
    const path = this.getCustomThemesPath();
    if (!existsSync(path)) await writeFile(path, '[]\n');
    await this.#openPath(path);
  }
}

/** The complete schemes of a parsed file, in its order. */
export function normalizeThemeList(raw: unknown): TerminalScheme[] {
  if (!Array.isArray(raw)) return [];
  return raw
    .filter(isPlainObject)
    .map(readScheme)
    .filter(
      ({ name, foreground, background, cursor, colors }) =>
        name && foreground && background && cursor && colors.length === COLOR_NAMES.length,
    );
}

function readScheme(entry: PlainObject): TerminalScheme {
  const required = (field: string) => String(entry[field] || '').trim();
  const optional = (field: string) => (entry[field] ? { [field]: String(entry[field]) } : {});
  return {
    name: required('name'),
    foreground: required('foreground'),
    background: required('background'),
    cursor: required('cursor'),
    ...optional('cursorAccent'),
    ...optional('selection'),
    ...optional('selectionForeground'),
    colors: Array.isArray(entry.colors) ? entry.colors.slice(0, COLOR_NAMES.length).map(String) : [],
  };
}
