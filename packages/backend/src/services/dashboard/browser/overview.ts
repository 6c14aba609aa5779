/*
 * Turns a dashboard state into the HTML of the status line, the situation list, the fleet table
 * and the work lists. The functions return strings and leave the DOM alone, so server and browser
 * can share them. A missing member becomes a dash, an empty text or a placeholder.
 */
import type { ServedDashboardState, WorkItem } from '@tovrel/shared/observability/dashboard.ts';
import {
  listWork,
  nameOfHost,
  noWorkText,
  timeSince,
  timeToFull,
} from '@tovrel/shared/observability/dashboardWords.ts';
import {
  actionButton,
  badge,
  clipped,
  emptyText,
  escapeHtml,
  figure,
  gauge,
  table,
  toneOf,
} from './markup.ts';

/** What comes over the network may lack any member. */
export type DrawnState = Partial<ServedDashboardState>;

/**
 * Characters 11 to 19 of the ISO text are the time of day, so 3661000 gives 01:01:01. A number
 * outside the range of dates makes `toISOString` throw.
 */
export function indicatorText(at: number, word = 'LIVE'): string {
  return `${word} · updated ${new Date(at).toISOString().slice(11, 19)} UTC`;
}

export function uptimeBadge(state: string): string {
  return badge(state, toneOf(state, { up: 'good', degraded: 'warn', down: 'bad' }, 'muted'));
}

export function situationList(state: DrawnState): string {
  const entries = (state.situation ?? []).map(({ severity, title, detail, action }) => {
    const tone = toneOf(severity, { critical: 'bad', warning: 'warn' }, 'muted');
    const text = `<div><strong>${escapeHtml(title)}</strong><span class="dim">${escapeHtml(detail)}</span></div>`;
    // The second argument replaces the button's default target, so `data-target` carries the
    // result of `nameOfHost`. Without an action the button is an empty string.
    return `<li class="${tone}">${badge(severity, tone)}${text}${actionButton(action, nameOfHost(state, action?.target ?? ''))}</li>`;
  });
  return entries.length > 0 ? `<ul>${entries.join('')}</ul>` : emptyText('All clear.');
}

export function fleetTable(state: DrawnState, placeholder?: string): string {
  const { hosts, uptime = [] } = state;
  // Of two targets with one name the first one counts.
  const states = new Map(uptime.toReversed().map(({ target, state }) => [target?.name, state]));
  // States are looked up by the raw `host`, not by the name shown. A host without a check gets a
  // dash.
  return table(
    hosts,
    [
      ['host', ({ host }) => clipped(nameOfHost(state, host))],
      ['state', ({ host }) => (states.has(host) ? uptimeBadge(states.get(host) ?? '') : '—')],
      ['cpu', ({ golden }) => gauge(golden?.cpuPercent), 'gauge'],
      ['mem', ({ golden }) => gauge(golden?.memPercent), 'gauge'],
      ['disk', ({ golden }) => gauge(golden?.diskPercentMax), 'gauge'],
      ['cpu trend', ({ golden }) => figure(golden?.cpuTrendPerDay, 2, '/d'), 'figure'],
      ['disk full in', ({ golden }) => timeToFull(golden?.diskDaysToFull), 'figure'],
    ],
    { placeholder },
  );
}

export function workLists({ at = 0, work }: DrawnState): string {
  const row = ({ name, ok, detail, at: ranAt, action }: WorkItem) => {
    // An `ok` that is undefined turns into the word "undefined", which the table of tones lacks,
    // and so is drawn muted.
    const outcome = badge(detail, toneOf(String(ok), { true: 'good', false: 'bad' }, 'muted'));
    const when = `<span class="dim">${timeSince(ranAt, at)}</span>`;
    return `<tr><td>${clipped(name)}</td><td>${outcome}</td><td>${when}</td><td class="figure">${actionButton(action)}</td></tr>`;
  };
  const blocks = listWork(work).map(
    ({ heading, items }) => `<div><h3>${heading}</h3><table>${items.map(row).join('')}</table></div>`,
  );
  return blocks.join('') || emptyText(noWorkText());
}
