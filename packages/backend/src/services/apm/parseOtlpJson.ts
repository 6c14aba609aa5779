/*
 * Turns an OTLP/HTTP JSON trace document into the flat spans that the ledger stores. Parsing walks
 * resources, scopes and spans, takes the service name from the resource and hands each span with
 * both ids to readSpan. Whatever is wrong inside a span or resource throws, and since ingestOtlp
 * calls the ledger only after parsing has finished, such a document leaves no part of itself
 * behind.
 */
import { asList, asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { requireShortText } from '../../util/text/requireShortText.ts';
import type { ApmSpan, SpanLedger } from './SpanLedger.ts';

/** More would only push each other out of the ledger, and hold up every tab meanwhile. */
const MAX_SPANS_PER_DOCUMENT = 50_000;
/**
 * An exclusive bound, as OTLP times are unsigned 64-bit integers.
 */
const MAX_UNIX_NANO = 2 ** 64;
const NANOS_PER_MS = 1_000_000;
/**
 * The status code may come as the enum's number or as a name; a code not listed here counts as ok.
 */
const ERROR_CODES: readonly unknown[] = [2, 'STATUS_CODE_ERROR', 'Error'];

/** Stores the spans of an OTLP/HTTP JSON trace document, all or none, and answers their number. */
export function ingestOtlp(ledger: SpanLedger, payload: unknown, defaultService?: string): number {
  return ledger.ingestBatch(parseOtlpJson(payload, defaultService));
}

/** The spans of a trace document. What is no such document has none; a broken or huge one is refused. */
export function parseOtlpJson(payload: unknown, defaultService = 'unknown'): ApmSpan[] {
  const spans: ApmSpan[] = [];
  for (const entry of asList(asRecord(payload).resourceSpans)) {
    const { resource, scopeSpans } = asRecord(entry);
    const service = requireShortText(serviceOf(resource) || String(defaultService), 'The service name');
    for (const span of asList(scopeSpans).flatMap((scope) => asList(asRecord(scope).spans))) {
      if (!isPlainObject(span)) throw new Error('A "spans" list holds an entry that is not a span.');
      // An object without its ids is passed over, while an entry that is no object has already
      // refused the whole document.
      if (!span.traceId || !span.spanId) continue;
      // push answers the new length, so the span that makes it 50,001 throws at once and the rest
      // is not read. Skipped entries do not count.
      if (spans.push(readSpan(span, service)) > MAX_SPANS_PER_DOCUMENT) {
        throw new Error(`The trace document holds more than ${MAX_SPANS_PER_DOCUMENT} spans.`);
      }
    }
  }
  return spans;
}

function serviceOf(resource: unknown): string | undefined {
  // Absent attributes are an empty list and lead to the default service; present ones that are no
  // list are an error.
  const attributes = asRecord(resource).attributes ?? [];
  if (!Array.isArray(attributes)) throw new Error('The "attributes" of a resource are not a list.');
  const attribute = attributes.map(asRecord).find(({ key }) => key === 'service.name');
  return asString(asRecord(attribute?.value).stringValue);
}

function readSpan(span: PlainObject, service: string): ApmSpan {
  const parentSpanId = readText(span, 'parentSpanId');
  const start = readNanos(span, 'startTimeUnixNano');
  const end = readNanos(span, 'endTimeUnixNano');
  return {
    traceId: readText(span, 'traceId'),
    spanId: readText(span, 'spanId'),
    ...(parentSpanId && { parentSpanId }),
    service,
    name: readText(span, 'name') || 'span',
    startMs: start / NANOS_PER_MS,
    durationMs: Math.max(0, end - start) / NANOS_PER_MS,
    status: ERROR_CODES.includes(asRecord(span.status).code) ? 'error' : 'ok',
  };
}

function readText(span: PlainObject, member: string): string {
  // Null, 0 and false become the empty text like an absent member; other numbers are turned into
  // text. Objects and lists are refused, because String() would make "[object Object]" of them.
  const value = span[member] || '';
  if (typeof value === 'object') throw new Error(`The "${member}" of a span is not a text.`);
  return requireShortText(String(value), `The "${member}" of a span`);
}

function readNanos(span: PlainObject, member: string): number {
  const value = span[member] ?? 0;
  // OTLP writes these times as decimal strings. A double near 1.7e18 is exact to 256 ns, which is
  // fine for milliseconds. Text such as "soon" becomes NaN, fails both comparisons below and ends
  // in the error.
  const nanos = typeof value === 'string' ? Number(value) : value;
  if (typeof nanos === 'number' && nanos >= 0 && nanos < MAX_UNIX_NANO) return nanos;
  throw new Error(`The "${member}" of a span is not a time in nanoseconds.`);
}
