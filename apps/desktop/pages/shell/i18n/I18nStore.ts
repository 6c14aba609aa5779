import { makeAutoObservable } from 'mobx';
import { en, type TranslationTable, zh } from './translations.ts';

/** The language of one window. A view reads `t` while it renders, and so follows a change. */
export class I18nStore {
  locale = 'en';

  constructor() {
    makeAutoObservable(this);
  }

  get t(): TranslationTable {
    return this.locale === 'zh-CN' ? zh : en;
  }

  setLocale(locale: string): void {
    this.locale = locale;
  }
}
