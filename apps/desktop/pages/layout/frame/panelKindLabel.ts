/*
 * Looks up a panel kind's text under a derived key: `chat` reads `chatKind`.
 */
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import type { PanelKind } from '../tree/LayoutTree.ts';

export function panelKindLabel(t: TranslationTable, kind: PanelKind): string {
  return t.layout[`${kind}Kind`];
}
