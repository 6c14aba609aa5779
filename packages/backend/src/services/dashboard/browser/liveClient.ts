import { emptyText, escapeHtml } from './markup.ts';
import { type DrawnState, fleetTable, indicatorText, situationList, workLists } from './overview.ts';
import { type SectionId, sectionTables } from './sections.ts';

/** As much of a browser as the client needs; the backend is compiled without its types. */
interface PageElement {
  innerHTML: string;
  textContent: string;
  hidden: boolean;
  value: string;
  dataset: Record<string, string>;
  querySelector(selector: string): PageElement | null;
  scrollIntoView(options: object): void;
  addEventListener(type: string, listener: (event: { target: PageElement }) => void): void;
}
declare const document: PageElement & {
  getElementById(id: string): PageElement | null;
  querySelectorAll(selector: string): PageElement[];
};
declare const location: URL;

/** Keeps the page current: by pushes while they come, by asking while they do not. */
export function runLiveClient(jsonUrl: string): void {
  const retryMs = 5000;
  const silenceMs = 10_000;
  const socketUrl = `${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/`;
  const draw = createPainter();
  let shownAt = Number(document.getElementById('live-indicator')?.dataset.at);
  let pollTimer: ReturnType<typeof setInterval> | undefined;
  let silenceTimer: ReturnType<typeof setTimeout> | undefined;
  let connections = 0;

  function show(state: DrawnState | null) {
    if (typeof state !== 'object' || state === null) return;
    shownAt = state.at || Date.now();
    draw(state, shownAt);
  }

  function poll() {
    pollTimer ??= setInterval(() => {
      fetch(withAccessToken(jsonUrl))
        .then((response) => response.json() as Promise<DrawnState>)
        // The time in the indicator tells how old the page is.
        .then(show, () => {});
    }, retryMs);
  }

  /** Only monitor snapshots cause pushes. Without any, a page marked live would go on saying "All clear". */
  function expectPushes() {
    clearInterval(pollTimer);
    pollTimer = undefined;
    clearTimeout(silenceTimer);
    silenceTimer = setTimeout(poll, silenceMs);
  }

  function connect() {
    let socket: WebSocket;
    try {
      socket = new WebSocket(withAccessToken(socketUrl));
    } catch {
      return poll();
    }
    let isReplay = true;
    socket.onopen = () => {
      const method = 'observability:liveDashboardSubscribe';
      socket.send(JSON.stringify({ type: 'gateway:rpc', id: `dash-${++connections}`, method, params: {} }));
      expectPushes();
    };
    socket.onmessage = ({ data }) => {
      const state = pushedState(data);
      if (!state) return;
      expectPushes();
      // The first push repeats the last published state, which may be older than the page.
      const isOutdated = isReplay && Boolean(state.at && state.at < shownAt);
      isReplay = false;
      if (!isOutdated) show(state);
    };
    socket.onerror = () => socket.close();
    socket.onclose = () => {
      poll();
      setTimeout(connect, retryMs);
    };
  }

  wireHostFilter();
  connect();
}

/** A page that was opened from another machine is let in by the token in its own address. */
export function withAccessToken(address: string): string {
  const token = new URLSearchParams(location.search).get('access_token');
  const url = new URL(address, location.href);
  if (token && url.host === location.host) url.searchParams.set('access_token', token);
  return url.href;
}

export function pushedState(frameText: string): DrawnState | undefined {
  try {
    const { type, event, data } = JSON.parse(frameText);
    return type === 'gateway:event' && event === 'observability:dashboard' ? data : undefined;
  } catch {
    return undefined;
  }
}

/** A block that has not changed is left alone, with the selection and the focus in it. */
export function createPainter(): (state: DrawnState, at: number) => void {
  const emptyTexts: Record<SectionId | 'fleet', string> = {
    fleet: 'No hosts reporting yet.',
    slo: 'No SLOs defined yet.',
    uptime: 'No watchdog targets yet.',
    incidents: 'No open incidents.',
    'apm-svc': 'No APM spans ingested yet.',
    'apm-trace': 'No traces yet.',
    dem: 'No RUM sessions yet.',
    clusters: 'No clusters reporting yet.',
    capacity: 'No capacity data yet.',
  };
  const painted = new Map<string, string>();
  function paint(id: string, markup: string) {
    const element = document.getElementById(id);
    if (element && painted.get(id) !== markup) element.innerHTML = markup;
    painted.set(id, markup);
  }
  return (state, at) => {
    const tables: Record<string, string> = { fleet: fleetTable(state), ...sectionTables(state) };
    for (const [id, text] of Object.entries(emptyTexts)) paint(id, tables[id] || emptyText(text));
    paint('headline', escapeHtml(state.headline));
    paint('situation', situationList(state));
    paint('work', workLists(state));
    paint('live-indicator', indicatorText(at));
    filterFleet();
  };
}

export function wireHostFilter(): void {
  const field = document.getElementById('host-filter');
  if (!field) return;
  field.addEventListener('input', filterFleet);
  document.addEventListener('click', ({ target: { dataset } }) => {
    if (dataset.action !== 'open-host') return;
    field.value = dataset.target ?? '';
    filterFleet();
    field.scrollIntoView({ block: 'center' });
  });
}

export function filterFleet(): void {
  const query = document.getElementById('host-filter')?.value.trim().toLowerCase() ?? '';
  for (const row of document.querySelectorAll('#fleet tbody tr')) {
    row.hidden = row.querySelector('.clipped')?.textContent.toLowerCase().includes(query) === false;
  }
}
