/*
 * Reads and writes the list of open tabs as one JSON file. Both directions pass through
 * normalizePayload, which drops what cannot become a tab: secrets are revealed before it on
 * loading and protected after it on saving. A failure is logged and not passed on; loading then
 * gives an empty list. A failed load also leaves a flag behind, so that the next save moves the
 * old file aside before it writes.
 */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { replaceFileSoon } from '../../../util/disk/replaceFile.ts';
import { CONNECTION_SECRETS } from '../../security/connectionSecrets.ts';
import { SecretMembers } from '../../security/SecretMembers.ts';
import { SecretProtector } from '../../security/SecretProtector.ts';
import type { PersistedTerminal, TabStateStorage } from '../collaborators.ts';
import { normalizePersistedTerminalConfig } from '../terminalConnectionSupport.ts';

const log = logger('TerminalStateStore');

const CURRENT_SCHEMA_VERSION = 1;

export interface TerminalTabsState {
  schemaVersion: typeof CURRENT_SCHEMA_VERSION;
  /** Milliseconds since the epoch. */
  updatedAt: number;
  terminals: PersistedTerminal[];
}

/** Keeps the open tabs of a host in one file, with their credentials protected. */
export class TerminalStateStore implements TabStateStorage {
  readonly #path: string;
  readonly #secrets: SecretMembers;
  #unreadable = false;

  constructor(stateFilePath: string, protector = new SecretProtector(dirname(stateFilePath))) {
    this.#path = stateFilePath;
    this.#secrets = new SecretMembers(protector, { within: { terminals: CONNECTION_SECRETS } });
  }

  load(): PersistedTerminal[] {
    try {
      // A missing file is an ordinary first start and does not count as unreadable.
      if (!existsSync(this.#path)) return [];
      const stored: unknown = JSON.parse(readFileSync(this.#path, 'utf8'));
      return this.normalizePayload(this.#secrets.reveal(stored)).terminals;
    } catch (error) {
      log.warn('Failed to read terminal state file:', error);
      this.#unreadable = true;
      return [];
    }
  }

  /** Resolves when the disk has them. Forty tabs that lose their hosts do not wait for it. */
  async save(terminals: readonly PersistedTerminal[]): Promise<void> {
    try {
      // Comes before the old file is moved: if protecting fails, that file stays in its place and
      // the flag stays set for the next save.
      const state = this.#secrets.protect(this.normalizePayload({ terminals }));
      this.#keepUnreadableFile();
      await replaceFileSoon(this.#path, JSON.stringify(state, null, 2));
    } catch (error) {
      log.warn('Failed to persist terminal state file:', error);
    }
  }

  /**
   * Anything but an object with a terminals array gives an empty list. The stored version and time
   * are not read; both are set anew.
   */
  normalizePayload(raw: unknown): TerminalTabsState {
    const records = isPlainObject(raw) && Array.isArray(raw.terminals) ? raw.terminals : [];
    const terminals = new Map<string, PersistedTerminal>();
    for (const record of records) {
      const terminal = normalizeRecord(record);
      // The first record of an id wins, and the Map keeps the order of the tabs: a, b, a becomes
      // a, b.
      if (terminal && !terminals.has(terminal.id)) terminals.set(terminal.id, terminal);
    }
    return {
      schemaVersion: CURRENT_SCHEMA_VERSION,
      updatedAt: Date.now(),
      terminals: [...terminals.values()],
    };
  }

  /** The tabs of a file that could not be read may still be recovered by hand. */
  #keepUnreadableFile(): void {
    if (!this.#unreadable) return;
    if (existsSync(this.#path)) renameSync(this.#path, `${this.#path}.corrupt-${Date.now()}`);
    this.#unreadable = false;
  }
}

function normalizeRecord(record: unknown): PersistedTerminal | null {
  if (!isPlainObject(record)) return null;
  const config = normalizePersistedTerminalConfig(record.config);
  // Only an id that is no string falls back to the configuration's; a blank one drops the record.
  // The chosen id is written to both places, so they agree.
  const id = typeof record.id === 'string' ? record.id.trim() : config?.id;
  return config && id ? { id, config: { ...config, id } } : null;
}
