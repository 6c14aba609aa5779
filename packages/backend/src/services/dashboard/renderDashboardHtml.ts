/*
 * Builds the whole dashboard page as one string, either a page that reloads itself through a meta
 * tag or a live one that carries a client script. The state passes through the drawing functions
 * that the browser uses too, and their fragments are set into one template with the styles
 * inlined. A section without rows shows a hint from the state or else a fixed text. The style
 * sheet is read on the first call and shared by later ones.
 */
import { readFileSync } from 'node:fs';
import type { DashboardSection, ServedDashboardState } from '@tovrel/shared/observability/dashboard.ts';
import { EMPTY_SECTION_TEXTS } from '@tovrel/shared/observability/presentDashboard.ts';
import { emptyText, escapeHtml } from './browser/markup.ts';
import { fleetTable, indicatorText, situationList, workLists } from './browser/overview.ts';
import { type SectionId, sectionTables } from './browser/sections.ts';
import { liveDashboardClientScript } from './liveDashboardClientScript.ts';

/**
 * Also the default title; the subtitle is hidden as long as the title equals it.
 */
const HEADING = 'Tovrel · Unified Dashboard';
/**
 * The address that the live script gets when `dataUrl` is empty.
 */
export const DASHBOARD_JSON_PATH = '/dashboard/json';

export interface DashboardPageOptions {
  title?: string;
  /** How often a page that is not live reloads itself; never with 0 or less. */
  refreshSeconds?: number;
  /** Where the state is had as JSON. */
  dataUrl?: string;
  /**
   * Takes precedence over `refreshSeconds`: a live page gets no reload tag.
   */
  live?: boolean;
}

/**
 * Sections appear in this order. `hint` names the part of the state whose message fills an empty
 * table; both APM tables share one, so the traces bring their own fallback.
 */
const SECTIONS: { id: SectionId; heading: string; hint: DashboardSection; fallback?: string }[] = [
  { id: 'slo', heading: 'SLO board', hint: 'slos' },
  { id: 'uptime', heading: 'Uptime', hint: 'uptime' },
  { id: 'incidents', heading: 'Open incidents', hint: 'incidents' },
  { id: 'apm-svc', heading: 'APM · bottleneck services', hint: 'apm' },
  { id: 'apm-trace', heading: 'APM · slowest traces', hint: 'apm', fallback: 'No traces yet.' },
  { id: 'dem', heading: 'DEM · slowest pages (Core Web Vitals)', hint: 'dem' },
  { id: 'clusters', heading: 'Kubernetes / cloud clusters', hint: 'clusters' },
  { id: 'capacity', heading: 'Capacity forecast', hint: 'capacity' },
];

/** The dashboard as one document that loads nothing else. */
export function renderDashboardHtml(state: ServedDashboardState, options: DashboardPageOptions = {}): string {
  const { title = HEADING, refreshSeconds = 10, dataUrl = '' } = options;
  const isLive = options.live === true;
  const reloads = !isLive && refreshSeconds > 0;
  // `filter(Boolean)` drops the parts that do not apply, while a count of zero stays, since "0
  // hosts" is a text that is not empty.
  const footer = [
    'Tovrel Unified Dashboard',
    `${state.hosts.length} hosts`,
    `${state.slos.length} SLOs`,
    `${state.incidents.length} open incidents`,
    reloads && `auto-refresh ${refreshSeconds}s`,
    dataUrl && `data: ${dataUrl}`,
  ].filter(Boolean);
  // Plain texts are escaped here; the results of the drawing functions are markup already and
  // would show their tags if escaped again. The fleet table gets its hint as a placeholder and so
  // keeps its column heads without hosts.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
${reloads ? `<meta http-equiv="refresh" content="${escapeHtml(refreshSeconds)}">` : ''}
<title>${escapeHtml(title)}</title>
<link rel="icon" href="data:,">
<style>${styles()}</style>
</head>
<body>
<header>
<h1>${HEADING}</h1>
<span class="subtitle"${title === HEADING ? ' hidden' : ''}>${escapeHtml(title)}</span>
<span id="live-indicator" data-at="${escapeHtml(state.at)}">${indicatorText(state.at)}</span>
</header>
<main>
<section class="wide"><h2>Situation</h2>
<p id="headline" role="status">${escapeHtml(state.headline)}</p>
<div id="situation">${situationList(state)}</div>
</section>
<section class="wide"><h2>Fleet health</h2>
<input id="host-filter" type="search" placeholder="Filter hosts…" aria-label="Filter hosts" autocomplete="off">
<div id="fleet" tabindex="0">${fleetTable(state, hintOf(state, 'hosts'))}</div>
</section>
<section class="wide"><h2>Tovrel work</h2><div id="work">${workLists(state)}</div></section>
${renderSections(state, isLive)}
</main>
<footer>${escapeHtml(footer.join(' · '))}</footer>
${isLive ? liveDashboardClientScript(dataUrl || DASHBOARD_JSON_PATH) : ''}
</body>
</html>
`;
}

export function renderLiveDashboardHtml(
  state: ServedDashboardState,
  options: DashboardPageOptions = {},
): string {
  // The fixed values come after the spread, so the caller's options cannot undo them.
  return renderDashboardHtml(state, { ...options, live: true, refreshSeconds: 0 });
}

/** In the live page the id stands on what the client replaces, which leaves the heading out. */
function renderSections(state: ServedDashboardState, isLive: boolean): string {
  const tables = sectionTables(state);
  return SECTIONS.map(({ id, heading, hint, fallback }) => {
    const content = tables[id] || emptyText(hintOf(state, hint, fallback));
    // For `slo` the live page has `<div id="slo">` inside a plain section, the other page
    // `<section id="slo">`. The id must never stand on both.
    const [outer, inner] = isLive ? ['', ` id="${id}"`] : [` id="${id}"`, ''];
    return `<section${outer}><h2>${heading}</h2><div${inner} tabindex="0">${content}</div></section>`;
  }).join('\n');
}

function hintOf(
  state: ServedDashboardState,
  section: DashboardSection,
  fallback = EMPTY_SECTION_TEXTS[section],
) {
  // The state's own message wins, then the caller's fallback, then the fixed text for the section.
  return state.empty?.find((hint) => hint.section === section)?.message ?? fallback;
}

/**
 * Kept for the life of the process, so edited styles show only after a restart.
 */
let styleSheet: string | undefined;

function styles(): string {
  // The order matters: with equal specificity, rules of the second file override those of the
  // first.
  styleSheet ??= ['@tovrel/shared/tokens.css', './dashboard.css']
    .map((file) => readFileSync(new URL(import.meta.resolve(file)), 'utf8').replace(/\/\*.*?\*\//gs, ''))
    .join('');
  return styleSheet;
}
