/*
 * Collects spans into traces, held in the order in which their first spans came, and evicts whole
 * traces from the old end once there are too many spans. Summaries, service statistics and
 * rankings are worked out on request from what is left. The unfiltered statistics and the last
 * unfiltered ranking are kept, and each new span or a clear discards them.
 */
import { randomUUID } from 'node:crypto';
import type { ServiceStats, TraceSummary } from '@tovrel/shared/observability/observability.ts';
import { ascending, percentile } from '@tovrel/shared/util/statistics.ts';

const DEFAULT_SPAN_LIMIT = 50_000;
const DEFAULT_TRACE_COUNT = 10;

export interface ApmSpan {
  traceId: string;
  spanId: string;
  /** Absent from a root span. */
  parentSpanId?: string;
  service: string;
  name: string;
  startMs: number;
  durationMs: number;
  status: 'ok' | 'error';
}

export interface SpanFilter {
  sinceMs?: number;
  service?: string;
}

/**
 * Start and end are the earliest and the latest of all its spans, so a duration includes the gaps
 * between them.
 */
interface Trace {
  id: string;
  spans: ApmSpan[];
  startMs: number;
  endMs: number;
}

export function newSpanId(): string {
  return randomUUID().replaceAll('-', '').slice(0, 16);
}

/** The spans of the newest traces, and which services and traces are slow or failing. */
export class SpanLedger {
  readonly #spanLimit: number;
  /**
   * A trace that grows keeps its place, since a Map orders by first insertion.
   */
  readonly #traces = new Map<string, Trace>();
  /** Stays open: a fresh iterator would step over every trace that was evicted before. */
  readonly #oldestFirst = this.#traces.values();
  /**
   * Equals the sum of the lengths of all span lists; ingest and clear must keep it so.
   */
  #spanCount = 0;
  /** What every dashboard state asks for, kept until the next span comes. */
  #known: { services?: ServiceStats[]; slowest?: { limit: number; traces: Trace[] } } = {};

  constructor({ spanLimit = DEFAULT_SPAN_LIMIT }: { spanLimit?: number } = {}) {
    this.#spanLimit = spanLimit;
  }

  /** Beyond the limit the oldest traces go whole, even the one that this span belongs to. */
  ingest(span: ApmSpan): void {
    const { traceId: id, startMs } = span;
    const endMs = startMs + span.durationMs;
    const trace = this.#traces.get(id);
    if (trace) {
      trace.spans.push(span);
      trace.startMs = Math.min(trace.startMs, startMs);
      trace.endMs = Math.max(trace.endMs, endMs);
    } else {
      this.#traces.set(id, { id, spans: [span], startMs, endMs });
    }
    this.#spanCount++;
    this.#known = {};
    while (this.#spanCount > this.#spanLimit) {
      // Whatever the iterator hands out must be deleted at once: it does not go back, so a trace
      // left in the map would not be evicted later.
      const oldest = this.#oldestFirst.next().value!;
      this.#traces.delete(oldest.id);
      this.#spanCount -= oldest.spans.length;
    }
  }

  /** Answers how many spans it was given. */
  ingestBatch(spans: readonly ApmSpan[]): number {
    for (const span of spans) this.ingest(span);
    return spans.length;
  }

  trace(traceId: string): ApmSpan[] {
    // The list is a copy, but the spans in it are the ledger's own objects.
    return [...(this.#traces.get(traceId)?.spans ?? [])];
  }

  traceIds(): string[] {
    return [...this.#traces.keys()];
  }

  summarize(traceId: string): TraceSummary | undefined {
    const trace = this.#traces.get(traceId);
    return trace && summaryOf(trace);
  }

  /** The highest 95th percentile first. */
  serviceStats(filter: SpanFilter = {}): ServiceStats[] {
    // Filtered results are measured anew each time and leave the kept ones alone.
    if (filter.sinceMs !== undefined || filter.service) return this.#measureServices(filter);
    this.#known.services ??= this.#measureServices(filter);
    // A copy, because bottleneckServices sorts the list it gets in place.
    return [...this.#known.services];
  }

  /** The most errors first. */
  bottleneckServices(filter?: SpanFilter): ServiceStats[] {
    // The sort is stable, so services with equally many errors stay in percentile order.
    return this.serviceStats(filter).sort((a, b) => b.errorCount - a.errorCount);
  }

  slowestTraces(limit = DEFAULT_TRACE_COUNT, { sinceMs }: { sinceMs?: number } = {}): TraceSummary[] {
    if (sinceMs !== undefined) return this.#findSlowest(limit, sinceMs).map(summaryOf);
    // Only one ranking is kept, so asking with another limit replaces it.
    if (this.#known.slowest?.limit !== limit) {
      this.#known.slowest = { limit, traces: this.#findSlowest(limit, -Infinity) };
    }
    return this.#known.slowest.traces.map(summaryOf);
  }

  size(): number {
    return this.#spanCount;
  }

  clear(): void {
    this.#traces.clear();
    this.#spanCount = 0;
    this.#known = {};
  }

  #measureServices({ sinceMs = -Infinity, service }: SpanFilter): ServiceStats[] {
    const spans: ApmSpan[] = [];
    for (const trace of this.#traces.values()) {
      for (const span of trace.spans) {
        // Here each span's own start decides, whereas a ranking goes by the start of the whole
        // trace.
        if (span.startMs >= sinceMs && (!service || span.service === service)) spans.push(span);
      }
    }
    const byService = Map.groupBy(spans, (span) => span.service);
    return Array.from(byService, ([name, ofService]) => statsOf(name, ofService)).sort(
      (a, b) => (b.p95Ms ?? 0) - (a.p95Ms ?? 0),
    );
  }

  /** Keeps a short ranking instead of sorting all traces; of equally slow ones the older stands first. */
  #findSlowest(limit: number, sinceMs: number): Trace[] {
    const slowest: Trace[] = [];
    for (const trace of this.#traces.values()) {
      if (trace.startMs < sinceMs) continue;
      // The place is right behind the last trace that is at least as long. With durations 10 and 7
      // in the list, another 7 gets place 2 and is passed over if the limit is 2; a 12 finds none
      // and gets place 0.
      const place = slowest.findLastIndex((other) => durationOf(other) >= durationOf(trace)) + 1;
      if (place >= limit) continue;
      slowest.splice(place, 0, trace);
      if (slowest.length > limit) slowest.pop();
    }
    return slowest;
  }
}

const durationOf = (trace: Trace) => trace.endMs - trace.startMs;

const hasFailed = (span: ApmSpan) => span.status === 'error';

function summaryOf(trace: Trace): TraceSummary {
  const { spans } = trace;
  // Without a root among them, the span that came first stands in. There is at least one, since a
  // trace is created with its first span.
  const root = spans.find((span) => !span.parentSpanId) ?? spans[0]!;
  return {
    traceId: trace.id,
    rootService: root.service,
    spanCount: spans.length,
    totalDurationMs: durationOf(trace),
    hasError: spans.some(hasFailed),
    services: [...new Set(spans.map((span) => span.service))],
    at: trace.startMs,
  };
}

/**
 * Groups come from existing spans and are not empty, so the error rate, a fraction from 0 to 1,
 * does not divide by zero.
 */
function statsOf(service: string, spans: ApmSpan[]): ServiceStats {
  const durations = ascending(spans.map((span) => span.durationMs));
  const errorCount = spans.filter(hasFailed).length;
  return {
    service,
    spanCount: spans.length,
    errorCount,
    errorRate: errorCount / spans.length,
    p50Ms: percentile(durations, 50),
    p95Ms: percentile(durations, 95),
    p99Ms: percentile(durations, 99),
    maxMs: durations.at(-1),
  };
}
