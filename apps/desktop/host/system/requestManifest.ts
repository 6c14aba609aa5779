/*
 * Fetches the version manifest and checks its shape before anyone sees it. The answer is either a
 * 304 without a manifest or a 2xx with a valid one; everything else rejects the promise, be it
 * another status, a timeout, an oversized body or bad JSON.
 */
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * Counts silence on the socket, not the whole request: a server that sends a little every five
 * seconds does not run into it.
 */
const IDLE_LIMIT_MS = 6000;
/**
 * Held against `body.length`, hence UTF-16 units and not bytes.
 */
const MAX_MANIFEST_CHARS = 1024 * 1024;

export interface VersionManifest {
  version: string;
  notes?: unknown;
}

export interface ManifestAnswer {
  status: number;
  /** Absent when the server says that nothing has changed. */
  manifest?: VersionManifest;
  etag?: string;
}

/** One request over HTTPS; no redirect is followed. */
export function requestManifest(url: string, userAgent: string, etag?: string): Promise<ManifestAnswer> {
  return new Promise((resolve, reject) => {
    const headers = {
      Accept: 'application/json',
      'User-Agent': userAgent,
      ...(etag && { 'If-None-Match': etag }),
    };
    const request = get(url, { headers, timeout: IDLE_LIMIT_MS, agent: false }, (response) => {
      // A 304 or an error status leaves the body unread, so the request is destroyed whichever way
      // the reading ends.
      readAnswer(response)
        .then(resolve, reject)
        .finally(() => request.destroy());
    });
    request.on('error', reject).on('timeout', () => {
      // Rejects before destroying, so that an error raised by the destruction cannot take the
      // place of this message.
      reject(new Error('Version check timeout'));
      request.destroy();
    });
  });
}

async function readAnswer(response: IncomingMessage): Promise<ManifestAnswer> {
  const { statusCode: status = 0, headers } = response;
  if (status === 304) return { status, etag: headers.etag };
  if (status < 200 || status > 299) throw new Error(`HTTP ${status}`);
  let body = '';
  for await (const text of response.setEncoding('utf8')) {
    body += text;
    if (body.length > MAX_MANIFEST_CHARS) throw new Error('The version manifest is too large.');
  }
  return { status, manifest: parseManifest(body), etag: headers.etag };
}

function parseManifest(body: string): VersionManifest {
  let manifest: unknown;
  try {
    manifest = JSON.parse(body);
  } catch {
    throw new Error('Failed to parse version manifest JSON');
  }
  if (!isPlainObject(manifest) || typeof manifest.version !== 'string')
    throw new Error('Invalid version manifest format');
  return { version: manifest.version, notes: manifest.notes };
}
