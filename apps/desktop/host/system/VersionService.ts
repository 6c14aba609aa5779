/*
 * Compares the running version with the latest release it knows of, and asks a remote manifest for
 * news when `checkForUpdates` is called. The cache in memory is what `getState` answers from; the
 * constructor fills it from a file, and a check renews it and writes it back. A failed check
 * leaves the known release and its ETag in place and sets only the warning and the time.
 */
import { present } from '@tovrel/backend/util/present.ts';
import type { VersionInfo } from '@tovrel/shared/desktop/system.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { ApplicationMetadata } from '../shell/application.ts';
import { JsonStoreFile } from '../storage/JsonStoreFile.ts';
import { requestManifest } from './requestManifest.ts';
import { compareVersions, normalizeVersion } from './versions.ts';

const log = logger('VersionService');

interface VersionCache {
  latestVersion?: string;
  releaseNotes?: unknown;
  etag?: string;
  lastCheckedAt?: number;
}

/** Tells whether a newer release exists. It asks only when it is asked, and downloads nothing. */
export class VersionService {
  readonly #application: ApplicationMetadata;
  readonly #file: JsonStoreFile;
  #cache: VersionCache;
  #warning: string | undefined;

  constructor(application: ApplicationMetadata, userDataDir: string) {
    this.#application = application;
    this.#file = new JsonStoreFile(userDataDir, 'tovrel-version-cache');
    this.#cache = log.attempt('Reading the version cache', {}, () => readCache(this.#file));
  }

  /** A newer release that is known stays known while the checks fail. */
  getState(): VersionInfo {
    // The status is worked out anew on each call and not stored: with 1.3.0 cached, 1.2.0 reads as
    // `update-available`, and the same cache reads as `up-to-date` once 1.3.0 is running.
    const { version, addresses } = this.#application;
    const { latestVersion, releaseNotes, lastCheckedAt } = this.#cache;
    return {
      status:
        latestVersion && compareVersions(latestVersion, version) > 0 ? 'update-available' : 'up-to-date',
      currentVersion: normalizeVersion(version),
      downloadUrl: addresses.download,
      sourceUrl: addresses.website,
      checkedAt: lastCheckedAt ?? 0,
      ...present({ latestVersion, releaseNotes, warning: this.#warning }),
    };
  }

  /** Never fails: the answer's `warning` tells what went wrong. */
  async checkForUpdates(): Promise<VersionInfo> {
    const lastCheckedAt = Date.now();
    // Success clears the warning of an earlier check; a rejection becomes its text.
    this.#warning = await this.#fetchLatest().then(() => undefined, messageOf);
    // Must follow the fetch, which may have replaced the cache. A failed check gets its time too.
    this.#cache = { ...this.#cache, lastCheckedAt };
    const downloadUrl = this.#application.addresses.download;
    log.attempt('Writing the version cache', undefined, () =>
      this.#file.write({ ...this.#cache, downloadUrl }),
    );
    return this.getState();
  }

  async #fetchLatest(): Promise<void> {
    const { version, addresses } = this.#application;
    if (!addresses.versionManifest) throw new Error('This build has no address at which to ask for updates.');
    const { status, manifest, etag } = await requestManifest(
      addresses.versionManifest,
      `Tovrel/${version}`,
      this.#cache.etag,
    );
    // `requestManifest` lets every 2xx with a valid manifest through; a 203, for one, ends here.
    if (status !== 200 && status !== 304) throw new Error(`Unexpected status code: ${status}`);
    if (manifest) {
      const latestVersion = normalizeVersion(manifest.version) || undefined;
      // Replaces the whole cache, `lastCheckedAt` included, which `checkForUpdates` then puts
      // back.
      this.#cache = { latestVersion, releaseNotes: manifest.notes, etag: etag ?? this.#cache.etag };
    }
    // Also reached after a 304, which brings no manifest and so relies on the cached version.
    if (!this.#cache.latestVersion) throw new Error('Remote version.json is missing a version field');
  }
}

function readCache(file: JsonStoreFile): VersionCache {
  try {
    const { latestVersion, releaseNotes, etag, lastCheckedAt } = file.read() ?? {};
    return {
      releaseNotes,
      ...(typeof latestVersion === 'string' && { latestVersion }),
      ...(typeof etag === 'string' && { etag }),
      ...(typeof lastCheckedAt === 'number' && { lastCheckedAt }),
    };
  } catch (error) {
    file.setAside();
    throw error;
  }
}
