/*
 * Holds the small pieces that several sections share: ids for new drafts, cell texts, ready-made
 * list columns and the group choice of a form. The column builders take the translation table as
 * an argument, so the headers follow the language of the call.
 */
import { FolderTree } from 'lucide-react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import type { ChoiceField, Form } from '../form/Field.ts';
import { byName, fieldsOf } from '../form/fieldsOf.ts';
import type { EntryColumn, SavedEntry } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';

export function newId(prefix: string): string {
  return `${prefix}-${crypto.randomUUID()}`;
}

/**
 * An absent flag counts as no: nothing but a real true gives the check mark.
 */
export function tick(isSo: boolean | undefined): string {
  return isSo === true ? '✓' : '✗';
}

/**
 * A number is read as milliseconds since 1970; a text that Date cannot parse comes out as "Invalid
 * Date".
 */
export function localTime(time: string | number): string {
  return new Date(time).toLocaleString();
}

export function nameColumn(t: TranslationTable): EntryColumn<SavedEntry> {
  return { header: t.common.name, cell: ({ name }) => name };
}

export function addressColumns(
  t: TranslationTable,
): EntryColumn<SavedEntry & { host: string; port: number }>[] {
  return [
    nameColumn(t),
    { header: t.common.host, cell: ({ host }) => host, look: 'mono' },
    { header: t.common.port, cell: ({ port }) => port, look: 'figure', width: '44px' },
  ];
}

export function userColumn(t: TranslationTable): EntryColumn<{ username: string }> {
  return { header: t.common.user, cell: ({ username }) => username, width: '0.7fr' };
}

export function enabledColumn(t: TranslationTable): EntryColumn<{ enabled: boolean }> {
  return { header: t.connections.on, cell: ({ enabled }) => tick(enabled), width: '28px' };
}

/**
 * Asks for no more than a groupId in the draft, so the ssh and serial forms can both be passed in.
 */
export function groupField(form: Form<{ groupId?: string }>): ChoiceField {
  const { group, noGroup, inGroup } = form.t.connections;
  return fieldsOf(form).optionalChoice(
    'groupId',
    FolderTree,
    group,
    noGroup,
    byName(catalogueOf(form.store).groups, inGroup),
  );
}
