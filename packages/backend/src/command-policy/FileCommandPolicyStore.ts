import { constants, existsSync } from 'node:fs';
import { copyFile, readFile } from 'node:fs/promises';
import {
  COMMAND_POLICY_LIST_NAMES,
  type CommandPolicyDecision,
  type CommandPolicyListName,
  type CommandPolicyLists,
  type CommandPolicyMode,
} from '@tovrel/shared/tools/commandPolicy.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { parseJsonFile } from '../util/disk/parseJsonFile.ts';
import { replaceFileSync } from '../util/disk/replaceFile.ts';
import { CommandApprovals, type FeedbackWaiter } from './CommandApprovals.ts';
import type { CommandApprovalRequest, CommandPolicy } from './CommandPolicy.ts';
import type { CommandPolicyEntry } from './CommandPolicyEntry.ts';
import { matchWildcard } from './matchWildcard.ts';
import { splitCommandText } from './splitCommandText.ts';

const log = logger('FileCommandPolicyStore');

export const DEFAULT_LISTS: Readonly<CommandPolicyLists> = { allowlist: [], denylist: [], asklist: [] };

/** A line editor acts on these, so that the shell receives another line than the one that was judged. */
const CONTROL_CHARACTER = /[\x00-\x08\x0b-\x1f\x7f]/;

export interface CommandPolicyStoreOptions {
  filePath: string;
  /** What every write puts into the file where the file does not say otherwise. */
  defaultFileContent: PlainObject;
  /** Finds the commands of a line; when it fails, or without it, the line is split by its text. */
  resolveEntries?: (command: string) => Promise<CommandPolicyEntry[]>;
}

/** Judges commands by the rules of a file that people also edit by hand, so every operation reads it anew. */
export class FileCommandPolicyStore implements CommandPolicy {
  readonly #options: CommandPolicyStoreOptions;
  readonly #approvals = new CommandApprovals();
  readonly #changes = new TurnQueue();
  /** The file as last read. It stays in force while the file is broken, so that no slip of the pen lifts a ban. */
  #content: PlainObject | undefined;
  #isBroken = false;

  constructor(options: CommandPolicyStoreOptions) {
    this.#options = options;
  }

  setFeedbackWaiter(waiter: FeedbackWaiter): void {
    this.#approvals.setFeedbackWaiter(waiter);
  }

  getPolicyFilePath(): string {
    return this.#options.filePath;
  }

  /** Creates the file without rules when it is missing. */
  async ensurePolicyFile(): Promise<void> {
    if (!existsSync(this.#options.filePath)) this.#write({}, DEFAULT_LISTS);
  }

  async getLists(): Promise<CommandPolicyLists> {
    return normalizeLists(await this.#read());
  }

  /** False while the file has been broken at every reading so far: the empty lists then stand for unknown ones. */
  get areListsKnown(): boolean {
    return !this.#isBroken || this.#content !== undefined;
  }

  /** Adds the trimmed rule and sorts its list; a blank rule changes nothing. */
  addRule(listName: CommandPolicyListName, rule: string): Promise<CommandPolicyLists> {
    const added = rule.trim();
    if (added === '') return this.getLists();
    return this.#amend((lists) => ({
      ...lists,
      [listName]: [...new Set([...lists[listName], added])].sort((a, b) => a.localeCompare(b)),
    }));
  }

  deleteRule(listName: CommandPolicyListName, rule: string): Promise<CommandPolicyLists> {
    const deleted = rule.trim();
    if (deleted === '') return this.getLists();
    return this.#amend((lists) => ({
      ...lists,
      [listName]: lists[listName].filter((other) => other !== deleted),
    }));
  }

  setLists(lists: CommandPolicyLists): Promise<CommandPolicyLists> {
    return this.#change(() => normalizeLists(lists));
  }

  async evaluate(command: string, mode: CommandPolicyMode): Promise<CommandPolicyDecision> {
    const lists = normalizeLists(await this.#read());
    const fallback = this.#decideUnnamed(mode);
    // A terminal makes a line break of a carriage return.
    const entries = await this.#resolveEntries(command.replaceAll('\r', '\n'));
    if (CONTROL_CHARACTER.test(command)) entries.push({ patterns: [], uncertain: true });
    if (entries.length === 0) return fallback;

    let decision: CommandPolicyDecision = 'allow';
    for (const entry of entries) {
      const judged = judge(entry, lists, fallback);
      if (judged === 'deny') return 'deny';
      if (judged === 'ask') decision = 'ask';
    }
    return decision;
  }

  /** Asks the user in the chat and answers whether they allowed the command; no answer in time refuses it. */
  requestApproval(request: CommandApprovalRequest): Promise<boolean> {
    return this.#approvals.request(request);
  }

  /** What happens to a command that no rule names. */
  #decideUnnamed(mode: CommandPolicyMode): CommandPolicyDecision {
    if (mode === 'safe') return 'deny';
    return mode === 'standard' || !this.areListsKnown ? 'ask' : 'allow';
  }

  async #resolveEntries(command: string): Promise<CommandPolicyEntry[]> {
    const { resolveEntries } = this.#options;
    if (!resolveEntries) return splitCommandText(command);
    try {
      return await resolveEntries(command);
    } catch {
      // The text alone judges more coarsely and asks more often, but it always judges.
      return splitCommandText(command);
    }
  }

  /** Writing one rule in the place of unknown ones would lift every ban. */
  #amend(change: (lists: CommandPolicyLists) => CommandPolicyLists): Promise<CommandPolicyLists> {
    return this.#change((lists) => {
      if (this.areListsKnown) return change(lists);
      throw new Error(
        `${this.#options.filePath} cannot be read. Repair or remove it before you change a rule.`,
      );
    });
  }

  #change(change: (lists: CommandPolicyLists) => CommandPolicyLists): Promise<CommandPolicyLists> {
    return this.#changes.run(async () => {
      const content = await this.#read();
      const { filePath } = this.#options;
      const lists = change(normalizeLists(content));
      if (this.#isBroken) {
        await copyFile(filePath, `${filePath}.corrupt-${Date.now()}`, constants.COPYFILE_EXCL);
      }
      this.#write(content ?? {}, lists);
      return lists;
    });
  }

  /** The file as it stands or, while it is broken, as it was last read. */
  async #read(): Promise<PlainObject | undefined> {
    const { filePath } = this.#options;
    try {
      // Fails on a full disk, where commands can still be run after a question.
      await this.ensurePolicyFile();
      const content = parseJsonFile(await readFile(filePath, 'utf8'));
      if (!isPlainObject(content)) throw new Error('The file holds no JSON object.');
      this.#content = content;
      this.#isBroken = false;
    } catch (error) {
      if (!this.#isBroken) {
        const consequence = this.#content
          ? 'the rules last read stay in force'
          : 'no command runs without asking';
        log.warn(`${filePath} cannot be read; ${consequence}:`, error);
      }
      this.#isBroken = true;
    }
    return this.#content;
  }

  #write(content: PlainObject, lists: Readonly<CommandPolicyLists>): void {
    const { filePath, defaultFileContent } = this.#options;
    const written = { ...DEFAULT_LISTS, ...defaultFileContent, ...content, ...lists };
    replaceFileSync(filePath, JSON.stringify(written, null, 2));
    this.#content = written;
    this.#isBroken = false;
  }
}

function judge(
  { patterns, runs = [], mayRun = [], uncertain }: CommandPolicyEntry,
  lists: CommandPolicyLists,
  fallback: CommandPolicyDecision,
): CommandPolicyDecision {
  const texts = [...patterns, ...runs];
  if (matchesList(texts, lists.denylist)) return 'deny';
  if (matchesList(texts, lists.asklist)) return 'ask';
  const decision = matchesList(patterns, lists.allowlist) ? 'allow' : fallback;
  const isDoubtful = uncertain || matchesList(mayRun, [...lists.denylist, ...lists.asklist]);
  return isDoubtful && decision === 'allow' ? 'ask' : decision;
}

function matchesList(texts: readonly string[], rules: readonly string[]): boolean {
  return rules.some((rule) => texts.some((text) => matchWildcard(text, rule)));
}

function normalizeLists(value: unknown): CommandPolicyLists {
  const source = asRecord(value);
  const lists: CommandPolicyLists = { allowlist: [], denylist: [], asklist: [] };
  for (const name of COMMAND_POLICY_LIST_NAMES) {
    const rules = source[name];
    if (Array.isArray(rules)) lists[name] = rules.map(String);
  }
  return lists;
}
