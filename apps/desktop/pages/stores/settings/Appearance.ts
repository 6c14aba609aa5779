import { type AppTheme, resolveTheme, type TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import {
  type TerminalWidgetTheme,
  toTerminalWidgetTheme,
} from '@tovrel/shared/themes/toTerminalWidgetTheme.ts';
import { computed, makeAutoObservable, reaction } from 'mobx';
import type { I18nStore } from '../../shell/i18n/I18nStore.ts';
import { applyAppThemeFromTerminalScheme } from '../../shell/themes/applyAppThemeFromTerminalScheme.ts';
import { orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/** The window's colours and language. Both follow from the settings, so they go back with a write that fails. */
export class Appearance {
  customThemes: readonly TerminalScheme[] = [];
  readonly #copy: SettingsCopy;
  readonly #i18n: I18nStore;

  constructor(copy: SettingsCopy, i18n: I18nStore) {
    this.#copy = copy;
    this.#i18n = i18n;
    makeAutoObservable(this, { terminalWidgetTheme: computed({ keepAlive: true }) }, STORE_OPTIONS);
  }

  get scheme(): TerminalScheme {
    return this.#theme().terminal;
  }

  /** The same object until the theme changes. */
  get terminalWidgetTheme(): TerminalWidgetTheme {
    return toTerminalWidgetTheme(this.scheme);
  }

  /** Keeps the page in step with the settings from the moment that there are any. */
  follow(): void {
    reaction(
      () => this.#copy.settings && this.scheme,
      (scheme) => scheme && applyAppThemeFromTerminalScheme(scheme),
    );
    reaction(
      () => this.#copy.settings?.language,
      (language) => language && this.#i18n.setLocale(language),
    );
  }

  setCustomThemes(themes: readonly TerminalScheme[]): void {
    this.customThemes = themes;
  }

  setLanguage(language: 'en' | 'zh-CN'): Promise<void> {
    this.#i18n.setLocale(language);
    return this.#copy.writeUi({ language });
  }

  async setThemeId(themeId: string): Promise<void> {
    await orLogged('Failed to persist themeId', () => this.#copy.writeUi({ themeId }));
  }

  /** Stores the theme that is shown in place of an id that names none, such as that of a deleted custom theme. */
  async ensureThemeExists(): Promise<void> {
    const { settings } = this.#copy;
    const { id } = this.#theme();
    if (settings && settings.themeId !== id) await this.setThemeId(id);
  }

  async reloadCustomThemes(): Promise<void> {
    this.setCustomThemes(await korvash.themes.reloadCustom());
    await this.ensureThemeExists();
  }

  openCustomThemeFile(): Promise<void> {
    return korvash.themes.openCustomConfig();
  }

  #theme(): AppTheme {
    return resolveTheme(this.#copy.settings?.themeId ?? '', this.customThemes);
  }
}
