import type { OncallPage, PageTarget } from '@tovrel/shared/operations/oncall.ts';

/** How a receiver wants outside text written. */
export interface PageMarkup {
  bold(text: string): string;
  plain(text: string): string;
}

const AS_GIVEN: PageMarkup = { bold: (text) => `*${text}*`, plain: (text) => text };

/** What a paged person reads; levels count from 1 there. */
export function buildPageText(
  target: PageTarget,
  page: OncallPage,
  levelIndex: number,
  { bold, plain } = AS_GIVEN,
): string {
  // Clients may leave out any of these, and a page must not be lost over a missing word.
  const textOf = (value: unknown) => String(value ?? '');
  return [
    `\u{1f525} ${bold(textOf(page.title))}`,
    '',
    `*Severity:* ${plain(severityLabel(page))}`,
    `*Incident:* ${plain(textOf(page.incidentId))}`,
    `*Level:* ${levelIndex + 1}`,
    `*Target:* ${plain(textOf(target.id))}`,
    '',
    '_Tovrel On-Call_',
  ].join('\n');
}

export function severityLabel({ severity }: OncallPage): string {
  return String(severity ?? '').toUpperCase();
}
