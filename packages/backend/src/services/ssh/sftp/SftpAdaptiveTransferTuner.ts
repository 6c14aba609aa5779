export type TransferDirection = 'download' | 'upload';

/** One way to copy a file in parallel pieces. */
export interface SftpTransferProfile {
  id: string;
  /** Requests in flight. */
  concurrency: number;
  /** Bytes of each request. */
  chunkSize: number;
}

/** In the order in which they are tried out; it also decides ties. */
export const DEFAULT_SFTP_TRANSFER_PROFILES: readonly SftpTransferProfile[] = [
  { id: 'balanced-32x128k', concurrency: 32, chunkSize: 128 * 1024 },
  { id: 'compat-64x32k', concurrency: 64, chunkSize: 32 * 1024 },
  { id: 'wide-16x256k', concurrency: 16, chunkSize: 256 * 1024 },
];

const DEFAULT_EXPLORATION_INTERVAL = 8;
const DEFAULT_THROUGHPUT_EWMA_ALPHA = 0.35;

export interface SftpAdaptiveTransferTunerOptions {
  profiles: readonly SftpTransferProfile[];
  /** Where every endpoint starts. */
  preferredProfileId: string;
  /** One selection in so many tries another profile. */
  explorationInterval?: number;
  /** The weight of a new throughput sample. */
  throughputEwmaAlpha?: number;
}

interface TransferProfileStats {
  successes: number;
  failures: number;
  consecutiveFailures: number;
  throughputEwmaBytesPerSec: number;
  lastSelectedAt: number;
}

interface TransferDirectionState {
  profileStats: Map<string, TransferProfileStats>;
  totalSelections: number;
}

/** Learns, for each endpoint and direction, which transfer profile moves the most. */
export class SftpAdaptiveTransferTuner {
  readonly #profiles: readonly SftpTransferProfile[];
  readonly #preferred: SftpTransferProfile;
  readonly #explorationInterval: number;
  readonly #alpha: number;
  readonly #directionState = new Map<string, TransferDirectionState>();

  constructor(options: SftpAdaptiveTransferTunerOptions) {
    const [first] = options.profiles;
    if (!first) throw new Error('SftpAdaptiveTransferTuner requires at least one transfer profile.');
    this.#profiles = options.profiles;
    this.#preferred = options.profiles.find(({ id }) => id === options.preferredProfileId) ?? first;
    this.#explorationInterval = Math.max(
      2,
      Math.floor(options.explorationInterval || DEFAULT_EXPLORATION_INTERVAL),
    );
    const alpha = options.throughputEwmaAlpha ?? DEFAULT_THROUGHPUT_EWMA_ALPHA;
    this.#alpha = Math.min(
      0.95,
      Math.max(0.05, Number.isFinite(alpha) ? alpha : DEFAULT_THROUGHPUT_EWMA_ALPHA),
    );
  }

  /** The profile to use for the next transfer; counts as a selection. */
  selectProfile(endpointKey: string, direction: TransferDirection): SftpTransferProfile {
    const state = this.#stateOf(endpointKey, direction);
    state.totalSelections++;
    const profile = this.#choose(state);
    statsOf(state, profile.id).lastSelectedAt = Date.now();
    return profile;
  }

  #choose(state: TransferDirectionState): SftpTransferProfile {
    const stats = (profile: SftpTransferProfile) => statsOf(state, profile.id);
    const isUntried = (profile: SftpTransferProfile) =>
      stats(profile).successes + stats(profile).failures === 0;

    if (isUntried(this.#preferred)) return this.#preferred;
    if (state.totalSelections % this.#explorationInterval === 0) {
      return (
        this.#profiles.find(isUntried) ??
        firstWithHighest(this.#profiles, (profile) => -stats(profile).lastSelectedAt)
      );
    }
    return firstWithHighest(this.#profiles, (profile) => score(stats(profile)));
  }

  reportSuccess(
    endpointKey: string,
    direction: TransferDirection,
    profileId: string,
    transferredBytes: number,
    elapsedMs: number,
  ): void {
    const stats = this.#knownStats(endpointKey, direction, profileId);
    if (!stats) return;
    stats.successes++;
    stats.consecutiveFailures = 0;
    const throughput = (Math.max(0, transferredBytes || 0) * 1000) / Math.max(1, elapsedMs || 1);
    if (throughput === 0) return;
    const earlier = stats.throughputEwmaBytesPerSec || throughput;
    stats.throughputEwmaBytesPerSec = earlier * (1 - this.#alpha) + throughput * this.#alpha;
  }

  reportFailure(endpointKey: string, direction: TransferDirection, profileId: string): void {
    const stats = this.#knownStats(endpointKey, direction, profileId);
    if (!stats) return;
    stats.failures++;
    stats.consecutiveFailures++;
  }

  #knownStats(
    endpointKey: string,
    direction: TransferDirection,
    profileId: string,
  ): TransferProfileStats | undefined {
    if (!this.#profiles.some(({ id }) => id === profileId)) return undefined;
    return statsOf(this.#stateOf(endpointKey, direction), profileId);
  }

  #stateOf(endpointKey: string, direction: TransferDirection): TransferDirectionState {
    const key = `${endpointKey}::${direction}`;
    let state = this.#directionState.get(key);
    if (!state) {
      state = { profileStats: new Map(), totalSelections: 0 };
      this.#directionState.set(key, state);
    }
    return state;
  }
}

function statsOf({ profileStats }: TransferDirectionState, profileId: string): TransferProfileStats {
  let stats = profileStats.get(profileId);
  if (!stats) {
    stats = {
      successes: 0,
      failures: 0,
      consecutiveFailures: 0,
      throughputEwmaBytesPerSec: 0,
      lastSelectedAt: 0,
    };
    profileStats.set(profileId, stats);
  }
  return stats;
}

/** Throughput, lowered by failures and steeply by those since the last success. */
function score(stats: TransferProfileStats): number {
  const { successes, failures, consecutiveFailures, throughputEwmaBytesPerSec } = stats;
  const reliability = successes / Math.max(1, successes + failures);
  return ((throughputEwmaBytesPerSec || 1) * (0.3 + 0.7 * reliability)) / (1 + 0.8 * consecutiveFailures);
}

function firstWithHighest<Item>(items: readonly Item[], measure: (item: Item) => number): Item {
  return items.reduce((best, item) => (measure(item) > measure(best) ? item : best));
}
