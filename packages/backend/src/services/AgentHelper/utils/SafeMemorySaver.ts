import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import {
  type ChannelWrite,
  type Checkpoint,
  type CheckpointConfig,
  type CheckpointMetadata,
  configOf,
  MemorySaver,
} from './MemorySaver.ts';

const log = logger('SafeMemorySaver');

/** Characters kept of a text in a checkpoint. */
const CHECKPOINT_STRING_CAP = 8 * 1024;

/** Entries of a message list in a checkpoint, the note about the dropped ones included. */
const CHECKPOINT_MAX_MESSAGES = 40;

/** Checkpoints kept for a thread and namespace. */
const CHECKPOINT_RETENTION = 8;

/** Levels of nesting kept below a value. */
const MAX_DEPTH = 8;

/** Messages kept when even the cut state was too large. */
const RETRY_MESSAGES = 8;

const ALLOCATION_FAILURE =
  /failed to allocate memory|invalid string length|array buffer allocation failed|cannot allocate|ERR_STRING_TOO_LONG/i;

/**
 * Keeps the checkpoints of running graphs within bounds: they hold shortened copies, so a run over a very long history
 * cannot exhaust the memory through them. Nothing may be stored durably from here.
 */
export class SafeMemorySaver extends MemorySaver {
  override async put(
    config: CheckpointConfig,
    checkpoint: Checkpoint,
    metadata: CheckpointMetadata,
  ): Promise<CheckpointConfig> {
    const pruned = pruneCheckpointForSaver(checkpoint);
    const prunedMetadata = pruneValue(metadata) as CheckpointMetadata;
    const stored =
      (await tryAllocating(
        () => super.put(config, pruned, prunedMetadata),
        'checkpoint serialize OOM — dropping older messages and retrying',
      )) ??
      (await tryAllocating(
        () => super.put(config, keepNewestMessages(pruned), { source: 'oom-pruned' }),
        'checkpoint still too large — skipping persist so the run can finish',
      ));
    this.keepNewest(config, CHECKPOINT_RETENTION);
    return stored ?? configOf(config, checkpoint.id);
  }

  override async putWrites(config: CheckpointConfig, writes: ChannelWrite[], taskId: string): Promise<void> {
    const pruned = writes.map(([channel, value]): ChannelWrite => [channel, pruneChannel(channel, value)]);
    await tryAllocating(
      () => super.putWrites(config, pruned, taskId),
      'putWrites serialize OOM — skipping writes persist',
    );
  }
}

/** Answers nothing, after the warning, when memory ran out; any other failure is the caller's. */
async function tryAllocating<Result>(
  work: () => Promise<Result>,
  warning: string,
): Promise<Result | undefined> {
  try {
    return await work();
  } catch (error) {
    if (!isAllocationError(error)) throw error;
    log.warn(warning);
    return undefined;
  }
}

function keepNewestMessages(checkpoint: Checkpoint): Checkpoint {
  const { messages, ...channels } = checkpoint.channel_values ?? {};
  if (!Array.isArray(messages)) return { ...checkpoint, channel_values: checkpoint.channel_values ?? {} };
  return { ...checkpoint, channel_values: { ...channels, messages: messages.slice(-RETRY_MESSAGES) } };
}

/** The checkpoint with its state shortened; the given one stays as it is. */
export function pruneCheckpointForSaver(checkpoint: Checkpoint): Checkpoint {
  const pruned = { ...checkpoint };
  if (checkpoint.channel_values) {
    pruned.channel_values = Object.fromEntries(
      Object.entries(checkpoint.channel_values).map(([channel, value]) => [
        channel,
        pruneChannel(channel, value),
      ]),
    );
  }
  if ('pending_sends' in checkpoint) pruned.pending_sends = pruneValue(checkpoint.pending_sends);
  return pruned;
}

function pruneChannel(channel: string, value: unknown): unknown {
  return channel === 'messages' && Array.isArray(value) ? pruneMessagesArray(value) : pruneValue(value);
}

/** The newest messages, shortened, behind a note that tells how many are missing. */
export function pruneMessagesArray(messages: readonly unknown[]): unknown[] {
  if (messages.length <= CHECKPOINT_MAX_MESSAGES) return messages.map((message) => pruneValue(message));
  const newest = messages.slice(1 - CHECKPOINT_MAX_MESSAGES);
  const dropped = messages.length - newest.length;
  const note = {
    type: 'system',
    content: `[checkpoint] dropped ${dropped} older messages to stay under memory cap`,
  };
  return [note, ...newest.map((message) => pruneValue(message))];
}

/** A plain copy with long texts cut and deep nesting replaced. */
export function pruneValue(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[pruned: depth]';
  if (typeof value === 'string') return truncateString(value);
  if (Array.isArray(value)) return value.map((item) => pruneValue(item, depth + 1));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pruneValue(item, depth + 1)]));
}

export function truncateString(text: string, max = CHECKPOINT_STRING_CAP): string {
  if (text.length <= max) return text;
  return `${text.slice(0, max)}\n...[truncated ${text.length - max} chars for checkpoint]...`;
}

/** Whether an error says that a text or a buffer could not be made as large as needed. */
export function isAllocationError(error: unknown): boolean {
  if (error === undefined || error === null) return false;
  if (error instanceof RangeError) return true;
  return ALLOCATION_FAILURE.test(messageOf(error));
}
