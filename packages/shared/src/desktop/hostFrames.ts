import type { Pushes } from '../gateway/pushes.ts';
import type { HostFrame } from './wire.ts';

/** Begins a frame with a tab's output as it is, behind one line of JSON that holds the rest. */
const OUTPUT_MARK = '+';
/** Below that, taking JSON apart costs less than two reads. */
const MIN_PLAIN_LENGTH = 1024;

/** In a flood, a page would spend a tenth of its time on escaped output. */
export function encodeHostFrame(frame: HostFrame): string {
  if (frame.type === 'push' && frame.channel === 'terminal:data') {
    const { data, ...rest } = frame.payload as Pushes['terminal:data'];
    // Half of a character has no bytes of its own, and would arrive as another one.
    if (data.length >= MIN_PLAIN_LENGTH && data.isWellFormed()) {
      return `${OUTPUT_MARK}${JSON.stringify({ ...frame, payload: rest })}\n${data}`;
    }
  }
  return JSON.stringify(frame);
}

export function decodeHostFrame(text: string): HostFrame {
  if (!text.startsWith(OUTPUT_MARK)) return JSON.parse(text);
  const end = text.indexOf('\n');
  const frame = JSON.parse(text.slice(OUTPUT_MARK.length, end));
  frame.payload.data = text.slice(end + 1);
  return frame;
}
