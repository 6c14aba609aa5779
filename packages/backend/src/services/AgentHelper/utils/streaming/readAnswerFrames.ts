import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { APIError } from 'openai/core/error';
import { isConnectionLoss } from '../client/ModelRequestError.ts';
import { choicesOf } from '../messages/rawResponse.ts';
import { toChatFrame } from './responsesFrames.ts';

/**
 * The frames of a streamed answer, from whatever a provider sends with status 200: events, a whole completion, or an
 * error in one of several forms. The client library would take most of the latter for a stream that ended well.
 */
export async function* readAnswerFrames(body: ReadableStream<Uint8Array>): AsyncGenerator<PlainObject> {
  let isComplete = false;
  try {
    for await (const { field, text } of readEvents(body)) {
      if (field === 'error') throw providerError(parseLeniently(text));
      if (text.startsWith('[DONE]')) return;
      const frame = toChatFrame(parseFrame(text));
      if (frame.error) throw providerError(frame.error);
      if (field === 'document') {
        if (choicesOf(frame).length === 0) throw new Error('The model endpoint answered without a choice.');
        yield asOneFrame(frame);
        return;
      }
      isComplete ||= choicesOf(frame).some((choice) => choice.finish_reason ?? choice.finishReason);
      yield frame;
    }
  } catch (error) {
    // A connection that breaks behind the whole answer takes nothing from it.
    if (!isComplete || !isConnectionLoss(error)) throw error;
  }
  if (!isComplete)
    throw new Error("The connection was lost before the model's answer was complete: premature close");
}

interface StreamEvent {
  /** "document": the body is no stream of events but one JSON text. */
  field: 'data' | 'error' | 'document';
  text: string;
}

async function* readEvents(body: ReadableStream<Uint8Array>): AsyncGenerator<StreamEvent> {
  let event: StreamEvent | undefined;
  let isFirst = true;
  for await (const line of readLines(body)) {
    if (event?.field === 'document') event.text += line;
    else if (isFirst && isWebPage(line)) throw webPageError();
    else if (isFirst && line.trimStart().startsWith('{')) event = { field: 'document', text: line };
    else if (line === '') {
      if (event?.text.trim()) yield event;
      event = undefined;
    } else {
      const [, field, text] = /^(data|error): ?(.*)/s.exec(line) ?? [];
      if (field === 'data' || field === 'error')
        event = { field, text: event ? `${event.text}\n${text}` : text };
    }
    isFirst &&= line === '';
  }
  // The empty line behind the last event may be missing, but half an event is the mark of a lost connection.
  if (event && isWhole(event)) yield event;
}

function isWhole({ field, text }: StreamEvent): boolean {
  return field === 'error' || text.startsWith('[DONE]') || isPlainObject(parseLeniently(text));
}

async function* readLines(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const bytes of body) {
    const lines = decoder.decode(bytes, { stream: true }).split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) yield line.endsWith('\r') ? line.slice(0, -1) : line;
  }
  yield rest + decoder.decode();
}

function parseFrame(text: string): PlainObject {
  const frame = parseLeniently(text);
  // Without the text, whose words would be read as the cause of the failure.
  if (!isPlainObject(frame)) throw new Error('The model endpoint sent malformed server-sent event JSON.');
  return frame;
}

function parseLeniently(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export function isWebPage(text: string): boolean {
  return text.trimStart().startsWith('<');
}

/** What a wrong address mostly leads to: the server's pages instead of its models. */
export function webPageError(): Error {
  return new Error(
    'The model endpoint answered with a web page. Check the address of the model: mostly it ends in "/v1".',
  );
}

/** A failure that a provider reports under status 200. */
export function providerError(error: unknown): Error {
  return new APIError(
    undefined,
    isPlainObject(error) ? error : { message: String(error) },
    undefined,
    undefined,
  );
}

function asOneFrame(completion: PlainObject): PlainObject {
  const choices = choicesOf(completion).map(({ message, delta: whole, ...choice }) => {
    const { tool_calls: calls, ...delta } = asRecord(message ?? whole);
    const numbered = Array.isArray(calls) ? calls.map((call, index) => ({ ...call, index })) : [];
    return { ...choice, delta: { ...delta, tool_calls: numbered } };
  });
  return { ...completion, choices };
}
