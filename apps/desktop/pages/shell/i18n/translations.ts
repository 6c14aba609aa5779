/*
 * Gathers the texts of the separate areas into one object and derives from it, when the module
 * loads, one complete table per language.
 */
import { type InOneLanguage, inLanguage } from './bilingual.ts';
import { chat } from './chat.ts';
import { common } from './common.ts';
import { connections } from './connections.ts';
import { fileEditor } from './fileEditor.ts';
import { filesystem } from './filesystem.ts';
import { layout } from './layout.ts';
import { monitor } from './monitor.ts';
import { operations } from './operations.ts';
import { settings } from './settings.ts';
import { terminal } from './terminal.ts';

/**
 * Each key here is the name by which an area is reached in a table, so `terminal.newTab` reads
 * "New Tab" in `en` and "新建 Tab" in `zh`. A new area has to be listed here, and both tables and
 * their type then follow.
 */
const AREAS = {
  common,
  settings,
  connections,
  terminal,
  filesystem,
  fileEditor,
  chat,
  layout,
  monitor,
  operations,
};

/**
 * Derived from `AREAS` rather than written out, so it can't drift from the texts. Both tables
 * share it, which lets a view take either one.
 */
export type TranslationTable = InOneLanguage<typeof AREAS>;

/**
 * Also the default value of `TextsContext`: a view outside a provider reads English.
 */
export const en: TranslationTable = inLanguage(AREAS, 'en');
export const zh: TranslationTable = inLanguage(AREAS, 'zh');
