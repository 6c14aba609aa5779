import { once } from 'node:events';
import { rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import {
  resolveWsGatewayHost,
  type WsGatewayPolicy,
} from '../../services/Gateway/websocket/gatewayPolicy.ts';
import { claimStores } from '../claimStores.ts';
import { ensureDataDir, resolveDataDir } from './environment.ts';

const log = logger('korbackend');

/** What SQLite needs to open the stores. It calls a full disk an I/O error. */
const NEEDED_BYTES = 256 * 1024;

/** Says all that the operator needs; a stack trace would only hide it. */
export class StartRefusal extends Error {}

export function portTaken(port: number): StartRefusal {
  return new StartRefusal(
    `Port ${port} is taken, perhaps by another Tovrel server. KORBACKEND_WS_PORT chooses another one.`,
  );
}

/** Asked before any store opens, so that a server which nobody could reach leaves nothing behind. */
export async function requireFreePort({ access, port, hostOverride }: WsGatewayPolicy): Promise<void> {
  if (access === 'disabled') return;
  const host = hostOverride || resolveWsGatewayHost(access);
  const probe = createServer((socket) => socket.destroy()).listen(port, host);
  try {
    await once(probe, 'listening');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') throw portTaken(port);
    throw new StartRefusal(
      `Cannot listen on ${host}, port ${port} (${messageOf(error)}). KORBACKEND_WS_HOST and KORBACKEND_WS_PORT choose where.`,
    );
  }
  await probe[Symbol.asyncDispose]();
}

/**
 * Makes this process the only server of the data directory, and answers its path. A second one would run every
 * scheduled task again, write over the first one's settings and mark its runs as aborted.
 */
export async function claimDataDir(): Promise<string> {
  const dataDir = resolveDataDir();
  const refuse = (why: string) =>
    new StartRefusal(`The data directory ${dataDir} ${why}. KORBACKEND_DATA_DIR chooses another one.`);
  try {
    requireRoom(join(ensureDataDir(), 'room.tmp'));
    if (await claimStores(dataDir)) {
      warnOfReaders(dataDir);
      return dataDir;
    }
  } catch (error) {
    throw refuse(`cannot be written (${messageOf(error)})`);
  }
  throw refuse('is in use by another Tovrel');
}

/** It may hold more than the server's files, and so is not closed behind anybody's back. */
function warnOfReaders(dataDir: string): void {
  if (process.platform !== 'win32' && statSync(dataDir).mode & 0o005)
    log.warn(`Every user of this machine can look into ${dataDir}. "chmod o= ${dataDir}" ends that.`);
}

function requireRoom(draftPath: string): void {
  try {
    writeFileSync(draftPath, Buffer.alloc(NEEDED_BYTES));
  } finally {
    rmSync(draftPath, { force: true });
  }
}
