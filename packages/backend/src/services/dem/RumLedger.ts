import type { PageStats } from '@tovrel/shared/observability/observability.ts';
import { asFiniteNumber, asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { ascending, mean, percentile } from '@tovrel/shared/util/statistics.ts';
import { present } from '../../util/present.ts';
import { shortId } from '../../util/shortId.ts';
import { requireShortText } from '../../util/text/requireShortText.ts';

const DEFAULT_SESSION_LIMIT = 50_000;
const DEFAULT_PAGE_COUNT = 10;
/** Up to here the Core Web Vitals call a largest contentful paint good. */
const GOOD_LCP_MS = 2500;

/** One page view with its Core Web Vitals. */
export interface RumSession {
  id: string;
  at: number;
  page: string;
  route?: string;
  region?: string;
  userAgent?: string;
  /** Largest contentful paint. */
  lcpMs?: number;
  /** Interaction to next paint. */
  inpMs?: number;
  /** Cumulative layout shift. */
  cls?: number;
  /** Time to first byte. */
  ttfbMs?: number;
  jsErrors?: number;
}

export interface RumFilter {
  sinceMs?: number;
  page?: string;
}

/** The newest page views that the browsers of a watched application reported, and which pages are slow. */
export class RumLedger {
  readonly #sessionLimit: number;
  readonly #now: () => number;
  readonly #sessions = new Set<RumSession>();
  /** Stays open, so that dropping the oldest view takes one step. */
  readonly #oldestFirst = this.#sessions.values();
  /** Each is kept until a view of its page comes or goes. */
  readonly #statsByPage = new Map<string, PageStats>();
  /** What every dashboard state asks for, kept until the next view comes. */
  #allPages?: PageStats[];

  constructor(options: { sessionLimit?: number; now?: () => number } = {}) {
    this.#sessionLimit = options.sessionLimit ?? DEFAULT_SESSION_LIMIT;
    this.#now = options.now ?? Date.now;
  }

  ingest(view: Partial<RumSession> & { page: string }): RumSession {
    const session = { ...view, id: view.id ?? shortId('rum', 12), at: view.at ?? this.#now() };
    this.#sessions.add(session);
    this.#statsByPage.delete(session.page);
    if (this.#sessions.size > this.#sessionLimit) {
      const oldest = this.#oldestFirst.next().value!;
      this.#sessions.delete(oldest);
      this.#statsByPage.delete(oldest.page);
    }
    this.#allPages = undefined;
    return session;
  }

  /** Stores what a page posted. A beacon without a page is ignored; one with an overlong text is refused. */
  ingestBeacon(payload: unknown): RumSession | undefined {
    const beacon = asRecord(payload);
    if (typeof beacon.page !== 'string') return undefined;
    const text = (member: string) =>
      requireShortText(asString(beacon[member]) ?? '', `The "${member}" of the beacon`);
    return this.ingest(
      present({
        page: text('page'),
        route: text('route') || undefined,
        region: text('region') || undefined,
        userAgent: text('userAgent') || undefined,
        lcpMs: asFiniteNumber(beacon.lcpMs),
        inpMs: asFiniteNumber(beacon.inpMs),
        cls: asFiniteNumber(beacon.cls),
        ttfbMs: asFiniteNumber(beacon.ttfbMs),
        jsErrors: asFiniteNumber(beacon.jsErrors),
        at: asFiniteNumber(beacon.at) || undefined,
      }),
    );
  }

  sessionsFor({ sinceMs = -Infinity, page }: RumFilter = {}): RumSession[] {
    return [...this.#sessions].filter(
      (view) => view.at >= sinceMs && (page === undefined || view.page === page),
    );
  }

  /** The slowest largest contentful paint first. */
  pageStats(filter?: RumFilter): PageStats[] {
    return [...this.#ranking(filter)];
  }

  slowestPages(limit = DEFAULT_PAGE_COUNT, filter?: RumFilter): PageStats[] {
    return this.#ranking(filter).slice(0, limit);
  }

  poorPages(lcpThresholdMs = GOOD_LCP_MS, filter?: RumFilter): PageStats[] {
    return this.#ranking(filter).filter((stats) => lcpOf(stats) > lcpThresholdMs);
  }

  size(): number {
    return this.#sessions.size;
  }

  clear(): void {
    this.#sessions.clear();
    this.#statsByPage.clear();
    this.#allPages = undefined;
  }

  #ranking({ sinceMs, page }: RumFilter = {}): readonly PageStats[] {
    if (sinceMs !== undefined || page) {
      return rankPages(this.sessionsFor({ sinceMs, page: page || undefined }), new Map());
    }
    this.#allPages ??= rankPages(this.#sessions, this.#statsByPage);
    return this.#allPages;
  }
}

const lcpOf = (stats: PageStats) => stats.p75LcpMs ?? 0;

/** Measures the pages that `known` lacks, and adds them to it. */
function rankPages(views: Iterable<RumSession>, known: Map<string, PageStats>): PageStats[] {
  const byPage = Map.groupBy(views, (view) => view.page);
  return Array.from(byPage, ([page, ofPage]) =>
    known.getOrInsertComputed(page, () => statsOf(page, ofPage)),
  ).sort((a, b) => lcpOf(b) - lcpOf(a));
}

function statsOf(page: string, views: RumSession[]): PageStats {
  const p75 = (values: (number | undefined)[]) => percentile(ascending(measured(values)), 75);
  const shifts = measured(views.map((view) => view.cls));
  return present({
    page,
    sessions: views.length,
    p75LcpMs: p75(views.map((view) => view.lcpMs)),
    p75InpMs: p75(views.map((view) => view.inpMs)),
    p75TtfbMs: p75(views.map((view) => view.ttfbMs)),
    avgCls: shifts.length > 0 ? mean(shifts) : undefined,
    errorRate: views.filter(({ jsErrors = 0 }) => jsErrors > 0).length / views.length,
  });
}

function measured(values: (number | undefined)[]): number[] {
  return values.filter((value) => value !== undefined);
}
