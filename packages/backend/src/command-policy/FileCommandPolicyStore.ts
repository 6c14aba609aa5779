import { constants, copyFileSync } from 'node:fs';
import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import {
  COMMAND_POLICY_LIST_NAMES,
  type CommandPolicyDecision,
  type CommandPolicyListName,
  type CommandPolicyLists,
  type CommandPolicyMode,
} from '@tovrel/shared/tools/commandPolicy.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { EditedFile } from '../util/disk/EditedFile.ts';
import { parseJsonObject } from '../util/disk/parseJsonFile.ts';
import { judgeLine, type PolicyRules } from './judgeLine.ts';

const log = logger('FileCommandPolicyStore');

export interface CommandPolicyStoreOptions extends Pick<PolicyRules, 'nameCoversArguments'> {
  filePath: string;
  /** What every write puts into the file where the file does not say otherwise. */
  defaultFileContent: PlainObject;
}

/** Judges commands by the rules of a file that people also edit by hand, so every operation reads it anew. */
export class FileCommandPolicyStore {
  readonly #options: CommandPolicyStoreOptions;
  readonly file: EditedFile;
  #findOwnPort: (() => number) | undefined;
  /** The file as last read. It stays in force while the file is broken, so that no slip of the pen lifts a ban. */
  #content: PlainObject | undefined;

  constructor(options: CommandPolicyStoreOptions) {
    this.#options = options;
    this.file = new EditedFile(options.filePath, {
      firstText: () => this.#serialize({}, toLists({})),
      keepsFormer: true,
    });
  }

  /** Has the port known on which this very host takes requests; it may change while the host runs. */
  setOwnPort(find: () => number): void {
    this.#findOwnPort = find;
  }

  async getLists(): Promise<CommandPolicyLists> {
    return toLists(this.#read());
  }

  /** False while the file has been broken at every reading so far: the empty lists then stand for unknown ones. */
  get areListsKnown(): boolean {
    return this.file.unreadable?.keepsFormer !== false;
  }

  /** Adds the trimmed rule and sorts its list; a blank rule changes nothing. */
  addRule(listName: CommandPolicyListName, rule: string): Promise<CommandPolicyLists> {
    return this.#changeList(listName, rule, (rules, added) =>
      [...new Set([...rules, added])].sort((a, b) => a.localeCompare(b)),
    );
  }

  deleteRule(listName: CommandPolicyListName, rule: string): Promise<CommandPolicyLists> {
    return this.#changeList(listName, rule, (rules, deleted) => rules.filter((other) => other !== deleted));
  }

  async setLists(lists: CommandPolicyLists): Promise<CommandPolicyLists> {
    const content = this.#read();
    const { path, unreadable } = this.file;
    if (unreadable) copyFileSync(path, `${path}.corrupt-${Date.now()}`, constants.COPYFILE_EXCL);
    this.file.write(this.#serialize(content ?? {}, toLists(lists)));
    return toLists(this.#read());
  }

  async evaluate(command: string, mode: CommandPolicyMode, os?: LineSystem): Promise<CommandPolicyDecision> {
    const lists = toLists(this.#read());
    const asks = mode === 'standard' || !this.areListsKnown;
    const fallback = mode === 'safe' ? 'deny' : asks ? 'ask' : 'allow';
    return judgeLine(command, { ...this.#options, ...lists, fallback, os, ownPort: this.#findOwnPort?.() });
  }

  async #changeList(
    listName: CommandPolicyListName,
    rule: string,
    change: (rules: string[], rule: string) => string[],
  ): Promise<CommandPolicyLists> {
    const lists = toLists(this.#read());
    const trimmed = rule.trim();
    if (trimmed === '') return lists;
    if (this.areListsKnown) return this.setLists({ ...lists, [listName]: change(lists[listName], trimmed) });
    // Writing one rule in the place of unknown ones would lift every ban.
    throw new Error(`${this.file.path} cannot be read. Repair or remove it before you change a rule.`);
  }

  /** The file as it stands or, while it is broken, as it was last read. */
  #read(): PlainObject | undefined {
    const wasBroken = this.file.unreadable !== undefined;
    try {
      this.#content = this.file.read(parsePolicy);
    } catch (error) {
      const effect = this.#content ? 'the rules last read stay in force' : 'no command runs without asking';
      if (!wasBroken) log.warn(`${this.file.path} cannot be read; ${effect}:`, error);
    }
    return this.#content;
  }

  #serialize(content: PlainObject, lists: CommandPolicyLists): string {
    const written = { ...lists, ...this.#options.defaultFileContent, ...content, ...lists };
    return JSON.stringify(written, null, 2);
  }
}

/** A list in another form or spelling would count as empty, and lift every ban in it. */
function parsePolicy(text: string): PlainObject {
  const content = parseJsonObject(text);
  for (const [key, rules] of Object.entries(content)) {
    const name = key.toLowerCase().replace(/[^a-z]/g, '');
    if (!COMMAND_POLICY_LIST_NAMES.some((list) => list === name)) continue;
    if (key !== name) throw new Error(`"${key}" must be written "${name}".`);
    if (!Array.isArray(rules)) throw new Error(`"${name}" is no list.`);
  }
  return content;
}

function toLists(value: unknown): CommandPolicyLists {
  const { allowlist, denylist, asklist } = asRecord(value);
  const toRules = (rules: unknown) => (Array.isArray(rules) ? rules.map(String) : []);
  return { allowlist: toRules(allowlist), denylist: toRules(denylist), asklist: toRules(asklist) };
}
