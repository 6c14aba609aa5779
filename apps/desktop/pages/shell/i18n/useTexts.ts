import { createContext, use } from 'react';
import { en, type TranslationTable } from './translations.ts';

/** The texts in the window's language, for the many small views that are handed no store. */
export const TextsContext = createContext<TranslationTable>(en);

export const useTexts = () => use(TextsContext);
