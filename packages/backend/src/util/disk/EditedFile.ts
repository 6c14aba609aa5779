import { existsSync, readFileSync } from 'node:fs';
import type { UnreadableFile } from '@tovrel/shared/settings/inForce.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { type ReplaceFileOptions, replaceFileSync } from './replaceFile.ts';

interface EditedFileOptions extends ReplaceFileOptions {
  /** What a missing file is created with, and reads like where the disk has no room for it. Without it, it reads like an empty one. */
  firstText?: () => string;
  /** The owner goes on with what it has read before while the file cannot be read. */
  keepsFormer?: boolean;
}

/** A file that people also edit by hand. It knows what is wrong with it, so that nobody shows its content for granted. */
export class EditedFile {
  readonly path: string;
  /** Tells that the file reads otherwise than the last time. */
  readonly changed = new Listeners();
  readonly #options: EditedFileOptions;
  #seen: { text?: string; problem?: string } = {};
  #wasEverRead = false;

  constructor(path: string, options: EditedFileOptions = {}) {
    this.path = path;
    this.#options = options;
  }

  /** Set from a reading that has failed until one that has not. */
  get unreadable(): UnreadableFile | undefined {
    const { problem } = this.#seen;
    if (problem === undefined) return undefined;
    const keepsFormer = this.#wasEverRead && this.#options.keepsFormer === true;
    return { path: this.path, reason: problem, keepsFormer };
  }

  /** Creates the file when it is missing. */
  ensure(): void {
    const { firstText } = this.#options;
    if (firstText && !existsSync(this.path)) this.write(firstText());
  }

  /** Fails when the file cannot be read, or `parse` not understand it. */
  read<Content>(parse: (text: string) => Content): Content {
    let text: string | undefined;
    try {
      text = readIfThere(this.path) ?? this.#create();
      const content = parse(text || this.#textOfEmpty());
      this.#note(text);
      return content;
    } catch (error) {
      this.#note(text, messageOf(error));
      throw error;
    }
  }

  /** A power failure may have emptied the file. Where the owner keeps to what it said, that is unknown now, and not nothing. */
  #textOfEmpty(): string {
    const { firstText, keepsFormer } = this.#options;
    return (!keepsFormer && firstText?.()) || '';
  }

  #create(): string {
    const text = this.#options.firstText?.() ?? '';
    try {
      if (text) replaceFileSync(this.path, text, this.#options);
    } catch {
      // Nobody has written anything there yet, so nothing is lost; the next reading tries again.
    }
    return text;
  }

  write(text: string): void {
    replaceFileSync(this.path, text, this.#options);
    this.#note(text);
  }

  #note(text: string | undefined, problem?: string): void {
    const before = this.#seen;
    this.#seen = { text, problem };
    this.#wasEverRead ||= problem === undefined;
    if (before.text !== text || before.problem !== problem) this.changed.notify();
  }
}

/** A file that is there but out of reach fails: what it says is unknown, and not nothing. */
function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
