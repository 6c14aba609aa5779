// The files of this folder run here and, as the text of their functions, in the page. So they hold nothing but
// exported function declarations, and import only from each other and from dashboardWords.ts, without renaming.
import type { DashboardAction } from '@tovrel/shared/observability/dashboard.ts';
import { isNearlyFull } from '@tovrel/shared/observability/dashboardWords.ts';

export type Tone = 'good' | 'warn' | 'bad' | 'muted';

/** The head, the markup of a row's cell, and the class of both; the first column names the row. */
export type Column<Row> = [head: string, cell: (row: Row) => string, style?: 'figure' | 'gauge' | 'prose'];

/** Any value as the text of an element or of an attribute in double quotes. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

export function figure(value: number | undefined, decimals = 0, unit = ''): string {
  return typeof value === 'number' && Number.isFinite(value) ? `${value.toFixed(decimals)}${unit}` : '—';
}

/** A fraction of 1 as a percentage. */
export function share(fraction: number | undefined, decimals: number): string {
  return figure(typeof fraction === 'number' ? fraction * 100 : undefined, decimals, '%');
}

/** A percentage beside its bar. */
export function gauge(percent: number | undefined): string {
  if (typeof percent !== 'number') return '—';
  const tone = isNearlyFull(percent) ? 'bad' : '';
  const width = figure(Math.min(100, Math.max(0, percent)), 0, '%');
  return `<span class="meter ${tone}"><span style="width:${width}"></span></span><span class="value">${figure(percent, 1, '%')}</span>`;
}

/** One line that ends in an ellipsis, with the whole text as its tooltip. */
export function clipped(text: unknown, style = ''): string {
  return `<span class="clipped ${style}" title="${escapeHtml(text)}">${escapeHtml(text)}</span>`;
}

export function badge(word: string, tone: Tone): string {
  return clipped(word, `badge ${tone}`);
}

/** The tone of the word; the tables come from us, the word from outside. */
export function toneOf(word: string, tones: Record<string, Tone>, otherwise: Tone): Tone {
  return Object.hasOwn(tones, word) ? tones[word]! : otherwise;
}

/** A browser can show the row of the host that `target` names; chats and the connection manager are the window's. */
export function actionButton(action: DashboardAction | undefined, target = action?.target): string {
  if (!action) return '';
  const inWindow = action.type === 'open-host' ? '' : ' disabled title="In the Tovrel window"';
  const data = `data-action="${escapeHtml(action.type)}" data-target="${escapeHtml(target)}"`;
  return `<button type="button" ${data}${inWindow}>${escapeHtml(action.label)}</button>`;
}

export function emptyText(text: string): string {
  return `<p class="empty">${escapeHtml(text)}</p>`;
}

/** Without rows it is the empty text, unless a row is given to stand in for them. */
export function table<Row>(
  rows: Row[] | undefined,
  columns: Column<Row>[],
  { isBad, placeholder }: { isBad?(row: Row): boolean; placeholder?: string } = {},
): string {
  if (!rows?.length && placeholder === undefined) return '';
  const heads = columns.map(([head, , style = '']) => `<th class="${style}">${head}</th>`);
  const lines = (rows ?? []).map((row) => {
    const cells = columns.map(([, cell, style = '']) => `<td class="${style}">${cell(row)}</td>`);
    return `<tr${isBad?.(row) ? ' class="bad"' : ''}>${cells.join('')}</tr>`;
  });
  const body =
    lines.join('') ||
    `<tr><td colspan="${columns.length}" class="empty">${escapeHtml(placeholder)}</td></tr>`;
  return `<table><thead><tr>${heads.join('')}</tr></thead><tbody>${body}</tbody></table>`;
}
