import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { asString } from '@tovrel/shared/util/looseJson.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { shortId } from '../../util/shortId.ts';
import { defaultContext } from './defaultContext.ts';
import { listPluginFolders, readManifest } from './pluginFolders.ts';
import type {
  PluginContext,
  PluginPanel,
  PluginRecord,
  PluginTool,
  RegisteredTool,
} from './pluginRecords.ts';

export const DEFAULT_ENTRY_CANDIDATES = ['index.js', 'index.ts', 'index.mjs'];

/** Well within the ten seconds that a host waits for all plugins, so that one that hangs costs the others nothing. */
const LOAD_LIMIT_MS = 7000;
/** How long the next folder waits for a slow plugin before it is loaded beside it. */
const PATIENCE_MS = 500;

/** What an entry module exports; `module.exports` of a CommonJS file is its `default`. */
export interface PluginModule {
  register?: unknown;
  default?: PluginModule;
}

export interface PluginRegistryOptions {
  scanRoots: string[];
  createContext(record: PluginRecord): PluginContext;
  onLog?(line: string): void;
  loadModule?(path: string): Promise<PluginModule>;
  now?(): number;
  loadLimitMs?: number;
}

/** Finds plugin folders, runs their code with the host's own rights, and keeps one record for each name. */
export class PluginRegistry {
  static readonly defaultContext = defaultContext;

  /** By folder, why its "plugin.json" names no plugin; folders without that file are none of our business. */
  readonly manifestErrors = new Map<string, string>();

  readonly #options: PluginRegistryOptions;
  readonly #recordsByName = new Map<string, PluginRecord>();

  constructor(options: PluginRegistryOptions) {
    this.#options = options;
  }

  /** Loads every plugin under the roots; one whose folder has gone keeps its record. */
  async reload(): Promise<PluginRecord[]> {
    const loads: Promise<void>[] = [];
    this.manifestErrors.clear();
    // A host that is started in its data directory has one folder for two roots, and code must not run twice.
    for (const root of new Set(this.#options.scanRoots.map((path) => resolve(path)))) {
      for (const dir of await this.#foldersOf(root)) {
        const record = await this.#enrol(dir);
        if (!record) continue;
        const load = this.#load(record);
        loads.push(load);
        await Promise.race([load, setTimeout(PATIENCE_MS, undefined, { ref: false })]);
      }
    }
    await Promise.all(loads);
    return this.list();
  }

  /** Answers the record, also of a plugin that failed; nothing for a folder without a valid manifest. */
  async loadFromDir(dir: string): Promise<PluginRecord | undefined> {
    const record = await this.#enrol(dir);
    if (record) await this.#load(record);
    return record;
  }

  list(): PluginRecord[] {
    return [...this.#recordsByName.values()];
  }

  /** The plugins that are loaded and enabled: only what they registered is offered. */
  active(): PluginRecord[] {
    return this.list().filter(({ enabled, loadedAt }) => enabled && loadedAt !== undefined);
  }

  get(idOrName: string): PluginRecord | undefined {
    const fold = (name: string) => name.trim().toLowerCase();
    const records = this.list();
    return (
      records.find(({ id }) => id === idOrName) ??
      records.find(({ manifest }) => fold(manifest.name) === fold(idOrName))
    );
  }

  setEnabled(idOrName: string, enabled: boolean): boolean {
    const record = this.get(idOrName);
    if (record) record.enabled = enabled;
    return record !== undefined;
  }

  /** Forgets the plugin; its folder stays. */
  uninstall(idOrName: string): boolean {
    const record = this.get(idOrName);
    return record !== undefined && this.#recordsByName.delete(record.manifest.name);
  }

  allTools(): RegisteredTool[] {
    return this.active().flatMap(({ tools }) => tools);
  }

  allTriggers(): unknown[] {
    return this.active().flatMap(({ triggers }) => triggers);
  }

  allPanels(): PluginPanel[] {
    return this.active().flatMap(({ panels }) => panels);
  }

  collectAgentTools(): PluginTool[] {
    return this.active().flatMap(({ tools, manifest }) =>
      tools.filter(isCallable).map(({ name, description, params, handler }) => ({
        name,
        description: asString(description) ?? '',
        params: params ?? {},
        handler,
        plugin: manifest.name,
      })),
    );
  }

  resolveEntry(dir: string): string | undefined {
    return DEFAULT_ENTRY_CANDIDATES.find((name) => existsSync(join(dir, name)));
  }

  /** Runs the file as it is now; what it imports in turn stays as it was first loaded. */
  async defaultLoadModule(path: string): Promise<PluginModule> {
    delete createRequire(import.meta.url).cache[await realpath(path)];
    return import(`${pathToFileURL(path)}?${shortId('load')}`);
  }

  /** Loaded code cannot be taken out of the process, and what a plugin has started goes on. */
  unloadModule(_record: PluginRecord): void {}

  async #foldersOf(root: string): Promise<string[]> {
    try {
      return await listPluginFolders(root);
    } catch (error) {
      this.#log(`failed to read root ${root}: ${messageOf(error)}`);
      return [];
    }
  }

  /** The record takes its place before any of the plugin's code runs, so the order does not depend on its speed. */
  async #enrol(dir: string): Promise<PluginRecord | undefined> {
    const manifest = await readManifest(dir).catch((error: unknown) => {
      this.#log(`${dir}: ${messageOf(error)}`);
      if (existsSync(join(dir, 'plugin.json'))) this.manifestErrors.set(dir, messageOf(error));
    });
    if (!manifest) return undefined;
    const earlier = this.#recordsByName.get(manifest.name);
    if (earlier) this.unloadModule(earlier);
    this.#recordsByName.delete(manifest.name);
    const record = {
      id: shortId('plugin'),
      dir,
      manifest,
      enabled: true,
      tools: [],
      triggers: [],
      panels: [],
    };
    this.#recordsByName.set(manifest.name, record);
    return record;
  }

  async #load(record: PluginRecord): Promise<void> {
    const { now = Date.now, loadLimitMs = LOAD_LIMIT_MS } = this.#options;
    const { dir, manifest, tools, triggers, panels } = record;
    const entry = manifest.entry ?? this.resolveEntry(dir);
    if (typeof entry !== 'string' || entry === '') {
      record.error = `no entry module found (tried ${DEFAULT_ENTRY_CANDIDATES.join(', ')})`;
      this.#log(`${manifest.name}: ${record.error}`);
      return;
    }
    try {
      const registered = this.#register(record, resolve(join(dir, entry)));
      await withTimeLimit(registered, loadLimitMs, `register(ctx) did not finish within ${loadLimitMs}ms`);
      record.loadedAt = now();
      const counts = `${tools.length} tools, ${triggers.length} triggers, ${panels.length} panels`;
      this.#log(`loaded ${manifest.name}@${manifest.version} (${counts})`);
    } catch (error) {
      record.error = messageOf(error);
      this.#log(`${manifest.name} failed to load: ${record.error}`);
    }
  }

  async #register(record: PluginRecord, path: string): Promise<void> {
    const module = await (this.#options.loadModule?.(path) ?? this.defaultLoadModule(path));
    const plugin = module.register ? module : module.default;
    if (typeof plugin?.register !== 'function') {
      throw new Error('entry module does not export a register(ctx) function');
    }
    await plugin.register(this.#options.createContext(record));
    record.tools.filter(isCallable).forEach(requireJsonParams);
  }

  #log(line: string): void {
    try {
      this.#options.onLog?.(`[plugin] ${line}`);
    } catch {
      // There is no other place to say it.
    }
  }
}

/** Plugins register whatever they like, and one nameless tool would make the model refuse every request. */
function isCallable(tool: Partial<RegisteredTool> | null | undefined): boolean {
  return typeof tool?.name === 'string' && tool.name !== '' && typeof tool.handler === 'function';
}

/** Every request to the model carries them: what cannot be written as JSON would stop all chats, not only this tool. */
function requireJsonParams({ name, params }: RegisteredTool): void {
  try {
    JSON.stringify(params);
  } catch (error) {
    throw new Error(`the params of tool ${name} are not JSON: ${messageOf(error)}`, { cause: error });
  }
}
