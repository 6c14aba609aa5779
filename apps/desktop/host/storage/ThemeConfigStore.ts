import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { EditedFile } from '@tovrel/backend/util/disk/EditedFile.ts';
import { parseJsonFile } from '@tovrel/backend/util/disk/parseJsonFile.ts';
import type { OpenPath } from '@tovrel/backend/util/disk/requireOpenPath.ts';
import { COLOR_NAMES, type TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

const log = logger('ThemeConfigStore');

/** The colour schemes that the user keeps in a file of their own. */
export class ThemeConfigStore {
  readonly file: EditedFile;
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

  async loadCustomThemes(): Promise<TerminalScheme[]> {
    const parse = (text: string) => (text.trim() === '' ? [] : normalizeThemeList(parseJsonFile(text)));
    this.#themes = log.attempt('Loading the custom themes', [], () => this.file.read(parse));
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
