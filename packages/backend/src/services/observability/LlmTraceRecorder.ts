/*
 * Writes a finished model call in two shapes under the same trace and span ids: a ledger entry in
 * milliseconds and an OTLP span with nanosecond times and attributes. The ledger and the
 * forwarding function are handed in after construction, and until the ledger is set nothing goes
 * to the collector either. The recorder keeps no spans itself.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { newSpanId, type SpanLedger } from '../apm/SpanLedger.ts';
import { unixNanoText } from './otlp.ts';

const log = logger('LlmTraceRecorder');

const TRACE_ID_LENGTH = 32;
const MAX_ERROR_LENGTH = 500;
const STATUS_OK = 1;
const STATUS_ERROR = 2;

export interface ModelCall {
  runId?: string;
  sessionId: string;
  /** "chat", "thinking", or "audit." and the name of a decision. */
  operation: string;
  model: string;
  provider?: string;
}

export interface ModelCallResult {
  /** Retries and fallbacks included. */
  durationMs: number;
  inputTokens?: number;
  outputTokens?: number;
  totalTokens?: number;
  finishReason?: string;
  error?: string;
}

export interface OtlpSpan {
  traceId: string;
  spanId: string;
  /**
   * Empty in the spans recorded here: the calls of a run are siblings in one trace, not children
   * of a common span.
   */
  parentSpanId: string;
  name: string;
  startTimeUnixNano: string;
  endTimeUnixNano: string;
  attributes: { key: string; value: { stringValue: string } | { intValue: number } }[];
  status: { code: number };
}

/** Turns every model call into a span of its run's trace, for the span ledger and for a collector. */
export class LlmTraceRecorder {
  readonly #now: () => number;
  #ledger: Pick<SpanLedger, 'ingest'> | undefined;
  #forward: ((spans: OtlpSpan[]) => void) | undefined;
  #enabled = true;

  constructor({ now = Date.now } = {}) {
    this.#now = now;
  }

  setSpanLedger(ledger: Pick<SpanLedger, 'ingest'>): void {
    this.#ledger = ledger;
  }

  setOtlpTraceExporter(forward: (spans: OtlpSpan[]) => void): void {
    this.#forward = forward;
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
  }

  isEnabled(): boolean {
    return this.#enabled && this.#ledger !== undefined;
  }

  /** Never fails: a run must not suffer from being watched. */
  record(call: ModelCall, result: ModelCallResult): void {
    if (this.isEnabled()) log.attempt('record', undefined, () => this.#record(call, result));
  }

  #record(call: ModelCall, result: ModelCallResult): void {
    const { model, operation } = call;
    // The call is over when it is recorded, so the clock gives its end and the start is reckoned
    // back: an end at 5000 and a duration of 1200 give a start at 3800.
    const endMs = this.#now();
    // A negative duration counts as zero, so that the start cannot lie after the end.
    const durationMs = Math.max(0, result.durationMs);
    const startMs = endMs - durationMs;
    const ids = { traceId: traceIdOf(call.runId || call.sessionId), spanId: newSpanId() };
    // Only undefined means success; an empty error text still marks the span as failed.
    const hasFailed = result.error !== undefined;
    // The ledger comes first, so if it throws, this call is not forwarded.
    this.#ledger?.ingest({
      ...ids,
      service: `llm.${operation}`,
      name: `${model} ${operation}`,
      startMs,
      durationMs,
      status: hasFailed ? 'error' : 'ok',
    });
    this.#forward?.([
      {
        ...ids,
        parentSpanId: '',
        name: `${operation} ${model}`,
        startTimeUnixNano: unixNanoText(startMs),
        endTimeUnixNano: unixNanoText(endMs),
        attributes: attributesOf(call, result),
        status: { code: hasFailed ? STATUS_ERROR : STATUS_OK },
      },
    ]);
  }
}

/** A run id in UUID form gives its own digits, so all calls of a run share one trace. */
function traceIdOf(id: string): string {
  // For "run-12" the digits "12" are repeated sixteen times, and longer ids are cut at 32. The "0"
  // is needed because padding with an empty filler would leave the id empty.
  const digits = id.replace(/[^0-9a-f]/gi, '') || '0';
  return ''.padEnd(TRACE_ID_LENGTH, digits);
}

/** As the semantic conventions for generative AI name them. */
function attributesOf(call: ModelCall, result: ModelCallResult): OtlpSpan['attributes'] {
  // An undefined value means that the attribute is left out. Without a provider, "acme/large"
  // gives "acme", and a model without a lower-case prefix and slash gives "unknown".
  const values = {
    'gen_ai.system': call.provider || (/^([a-z0-9-]+)\//.exec(call.model)?.[1] ?? 'unknown'),
    'gen_ai.request.model': call.model,
    'gen_ai.operation.name': call.operation,
    'session.id': call.sessionId,
    'gen_ai.usage.prompt_tokens': result.inputTokens,
    'gen_ai.usage.completion_tokens': result.outputTokens,
    'gen_ai.usage.total_tokens': result.totalTokens,
    'gen_ai.response.finish_reasons': result.finishReason || undefined,
    'error.message': result.error?.slice(0, MAX_ERROR_LENGTH),
  };
  return Object.entries(values).flatMap(([key, value]) => {
    if (value === undefined) return [];
    return [{ key, value: typeof value === 'number' ? { intValue: value } : { stringValue: value } }];
  });
}
