import { emptyText, escapeHtml } from './markup.ts';
import { type DrawnState, fleetTable, indicatorText, situationList, workLists } from './overview.ts';
import { type SectionId, sectionTables } from './sections.ts';

/** As much of a browser as the client needs; the backend is compiled without its types. */
interface PageElement {
  nodeName: string;
  nodeValue: string | null;
  childNodes: Iterable<PageElement>;
  /** A text has none. */
  attributes?: Iterable<{ name: string; value: string }>;
  innerHTML: string;
  textContent: string;
  className: string;
  hidden: boolean;
  value: string;
  dataset: Record<string, string>;
  append(node: PageElement): void;
  replaceWith(node: PageElement): void;
  remove(): void;
  isEqualNode(other: PageElement): boolean;
  setAttribute(name: string, value: string): void;
  removeAttribute(name: string): void;
  querySelector(selector: string): PageElement | null;
  scrollIntoView(options: object): void;
  focus(options: object): void;
  addEventListener(type: string, listener: (event: { target: PageElement }) => void): void;
}
declare const document: PageElement & {
  getElementById(id: string): PageElement | null;
  createElement(name: 'template'): PageElement & { content: PageElement };
  querySelectorAll(selector: string): PageElement[];
};
declare const location: URL;

/** Keeps the page current: by pushes while they come, by asking while they do not. */
export function runLiveClient(jsonUrl: string): void {
  const retryMs = 5000;
  const silenceMs = 10_000;
  const unauthorizedCode = 1008;
  // A proxy may serve the page below a path of its own.
  const root = location.pathname.replace(/\/dashboard\/?$/, '');
  const socketUrl = `${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}${root}/`;
  const draw = createPainter();
  let shownAt = Number(document.getElementById('live-indicator')?.dataset.at);
  let pollTimer: ReturnType<typeof setInterval> | undefined;
  let silenceTimer: ReturnType<typeof setTimeout> | undefined;
  let connections = 0;
  let isRefused = false;

  function show(state: DrawnState | null) {
    if (isRefused || typeof state !== 'object' || state === null) return;
    shownAt = state.at || Date.now();
    draw(state);
    showAge(shownAt, 'LIVE');
  }

  /** Until somebody loads the page anew: going on with an old token would lock out everybody at this address. */
  function stopAsking() {
    isRefused = true;
    clearInterval(pollTimer);
    clearTimeout(silenceTimer);
    showAge(shownAt, 'REFUSED');
  }

  function poll() {
    pollTimer ??= setInterval(() => {
      fetch(withAccessToken(root + jsonUrl), { signal: AbortSignal.timeout(retryMs) })
        .then((response) => {
          if (response.status !== 401) return response.json() as Promise<DrawnState>;
          stopAsking();
          return null;
        })
        .then(show, () => showAge(shownAt, isRefused ? 'REFUSED' : 'STALE'));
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
    if (isRefused) return;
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
    socket.onclose = ({ code }) => {
      if (isRefused || code === unauthorizedCode) return stopAsking();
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

/** A page that no longer hears from its host must not pass for live: its "All clear" is an old one. */
export function showAge(at: number, word: 'LIVE' | 'STALE' | 'REFUSED'): void {
  const indicator = document.getElementById('live-indicator');
  if (!indicator) return;
  indicator.textContent = indicatorText(at, word);
  indicator.className = word === 'LIVE' ? '' : 'bad';
}

export function createPainter(): (state: DrawnState) => void {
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
    if (!element || painted.get(id) === markup) return;
    const template = document.createElement('template');
    template.innerHTML = markup;
    updateChildren(element, template.content);
    painted.set(id, markup);
  }
  return (state) => {
    const tables: Record<string, string> = { fleet: fleetTable(state), ...sectionTables(state) };
    for (const [id, text] of Object.entries(emptyTexts)) paint(id, tables[id] || emptyText(text));
    paint('headline', escapeHtml(state.headline));
    paint('situation', situationList(state));
    paint('work', workLists(state));
    filterFleet();
  };
}

/** Touches only what differs, so that the focus and a selection outlive an update, and bars can glide. */
export function updateChildren(shown: PageElement, wanted: PageElement): void {
  const nodes = [...shown.childNodes];
  const wantedNodes = [...wanted.childNodes];
  for (const surplus of nodes.slice(wantedNodes.length)) surplus.remove();
  for (const [index, next] of wantedNodes.entries()) {
    const node = nodes[index];
    if (!node) shown.append(next);
    else if (node.nodeName !== next.nodeName) node.replaceWith(next);
    else if (!node.isEqualNode(next)) updateNode(node, next);
  }
}

export function updateNode(node: PageElement, next: PageElement): void {
  // Of an element this is always null, and of a text it is the text.
  if (node.nodeValue !== next.nodeValue) node.nodeValue = next.nodeValue;
  const wanted = new Map([...(next.attributes ?? [])].map(({ name, value }) => [name, value]));
  for (const { name } of [...(node.attributes ?? [])]) if (!wanted.has(name)) node.removeAttribute(name);
  for (const [name, value] of wanted) node.setAttribute(name, value);
  updateChildren(node, next);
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
    // From here the keyboard goes on to the host, and one step back to the filter.
    document.getElementById('fleet')?.focus({ preventScroll: true });
  });
}

export function filterFleet(): void {
  const query = document.getElementById('host-filter')?.value.trim().toLowerCase() ?? '';
  for (const row of document.querySelectorAll('#fleet tbody tr')) {
    row.hidden = row.querySelector('.clipped')?.textContent.toLowerCase().includes(query) === false;
  }
}
