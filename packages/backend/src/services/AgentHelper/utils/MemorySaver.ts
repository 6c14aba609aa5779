/** Names a thread of graph states and, where it matters, one checkpoint in it. */
export interface CheckpointConfig {
  configurable: {
    thread_id: string;
    /** Absent means the empty namespace. */
    checkpoint_ns?: string;
    checkpoint_id?: string;
  };
}

/** The state of the whole graph after a step. */
export interface Checkpoint {
  id: string;
  channel_values?: Record<string, unknown>;
  [field: string]: unknown;
}

export type CheckpointMetadata = Record<string, unknown>;

/** What one task of a step produced for one channel. */
export type ChannelWrite = [channel: string, value: unknown];

export interface CheckpointTuple {
  config: CheckpointConfig;
  checkpoint: Checkpoint;
  metadata: CheckpointMetadata;
  parentConfig?: CheckpointConfig;
  pendingWrites: [taskId: string, ...ChannelWrite][];
}

/** Texts, not objects: a text shares no memory with the live state. */
interface SavedCheckpoint {
  checkpoint: string;
  metadata: string;
  parentId?: string;
  pendingWrites: string[];
}

/** Keeps graph checkpoints in memory, by thread and namespace, in the order in which they were put. */
export class MemorySaver {
  readonly #threads = new Map<string, Map<string, Map<string, SavedCheckpoint>>>();
  readonly #serialize: (value: unknown) => string;

  constructor(serialize: (value: unknown) => string = JSON.stringify) {
    this.#serialize = serialize;
  }

  /** Stores a checkpoint whose parent is the one that `config` names; answers the configuration that names it. */
  async put(
    config: CheckpointConfig,
    checkpoint: Checkpoint,
    metadata: CheckpointMetadata,
  ): Promise<CheckpointConfig> {
    const saved: SavedCheckpoint = {
      checkpoint: this.#serialize(checkpoint),
      metadata: this.#serialize(metadata),
      parentId: config.configurable.checkpoint_id,
      pendingWrites: [],
    };
    const { thread_id: threadId, checkpoint_ns: namespace = '' } = config.configurable;
    const thread = this.#threads.get(threadId) ?? new Map<string, Map<string, SavedCheckpoint>>();
    const checkpoints = thread.get(namespace) ?? new Map<string, SavedCheckpoint>();
    this.#threads.set(threadId, thread.set(namespace, checkpoints));
    checkpoints.delete(checkpoint.id);
    checkpoints.set(checkpoint.id, saved);
    return configOf(config, checkpoint.id);
  }

  /** Adds what a task wrote after the checkpoint that `config` names; they live and go together. */
  async putWrites(config: CheckpointConfig, writes: ChannelWrite[], taskId: string): Promise<void> {
    const texts = writes.map((write) => this.#serialize([taskId, ...write]));
    const saved = this.#checkpointsOf(config)?.get(config.configurable.checkpoint_id ?? '');
    saved?.pendingWrites.push(...texts);
  }

  /** The checkpoint that `config` names, or the newest of its thread and namespace. */
  async getTuple(config: CheckpointConfig): Promise<CheckpointTuple | undefined> {
    const checkpoints = this.#checkpointsOf(config);
    const id = config.configurable.checkpoint_id ?? [...(checkpoints?.keys() ?? [])].at(-1);
    const saved = id === undefined ? undefined : checkpoints?.get(id);
    return saved && id !== undefined ? readTuple(config, id, saved) : undefined;
  }

  /** The checkpoints of the thread and namespace, newest first. */
  async *list(config: CheckpointConfig): AsyncGenerator<CheckpointTuple> {
    for (const [id, saved] of [...(this.#checkpointsOf(config) ?? [])].reverse()) {
      yield readTuple(config, id, saved);
    }
  }

  async deleteThread(threadId: string): Promise<void> {
    this.#threads.delete(threadId);
  }

  /** Drops all but the newest `count` checkpoints of the thread and namespace. */
  protected keepNewest(config: CheckpointConfig, count: number): void {
    const checkpoints = this.#checkpointsOf(config);
    for (const id of [...(checkpoints?.keys() ?? [])].slice(0, -count)) checkpoints?.delete(id);
  }

  #checkpointsOf({ configurable }: CheckpointConfig): Map<string, SavedCheckpoint> | undefined {
    return this.#threads.get(configurable.thread_id)?.get(configurable.checkpoint_ns ?? '');
  }
}

function readTuple(config: CheckpointConfig, id: string, saved: SavedCheckpoint): CheckpointTuple {
  return {
    config: configOf(config, id),
    checkpoint: JSON.parse(saved.checkpoint),
    metadata: JSON.parse(saved.metadata),
    ...(saved.parentId !== undefined && { parentConfig: configOf(config, saved.parentId) }),
    pendingWrites: saved.pendingWrites.map((write) => JSON.parse(write)),
  };
}

/** The configuration that names the checkpoint `id` in the thread and namespace of `config`. */
export function configOf({ configurable }: CheckpointConfig, id: string): CheckpointConfig {
  const { thread_id, checkpoint_ns = '' } = configurable;
  return { configurable: { thread_id, checkpoint_ns, checkpoint_id: id } };
}
