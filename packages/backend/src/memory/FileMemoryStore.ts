import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { replaceFileSync } from '../util/disk/replaceFile.ts';

export const DEFAULT_MEMORY_CONTENT = '# Memory\n\n- Add durable cross-session notes here.\n';

export interface FileMemoryStoreOptions {
  getMemoryFilePath: () => string | Promise<string>;
  /** The text of a new file. */
  defaultContent?: string;
}

/** One memory file, created on first use. Its operations take turns, so that none undoes another. */
export class FileMemoryStore {
  readonly #options: FileMemoryStoreOptions;
  readonly #turns = new TurnQueue();

  constructor(options: FileMemoryStoreOptions) {
    this.#options = options;
  }

  async getMemoryFilePath(): Promise<string> {
    return this.#options.getMemoryFilePath();
  }

  async ensureMemoryFile(): Promise<string> {
    const filePath = await this.getMemoryFilePath();
    if (!existsSync(filePath)) {
      replaceFileSync(filePath, this.#options.defaultContent ?? DEFAULT_MEMORY_CONTENT);
    }
    return filePath;
  }

  async readMemory(): Promise<string> {
    return (await this.getMemorySnapshot()).content;
  }

  getMemorySnapshot(): Promise<MemorySnapshot> {
    return this.#turns.run(() => this.#read());
  }

  /** With `expected` it replaces only that text: any other stays, and is answered. */
  writeMemory(content: string, expected?: string): Promise<MemorySnapshot> {
    return this.changeMemory((present) => ((expected ?? present) === present ? content : present));
  }

  /** Adds the text at the end, on a line of its own. */
  appendMemory(chunk: string): Promise<MemorySnapshot> {
    return this.changeMemory((content) =>
      content === '' || content.endsWith('\n') ? content + chunk : `${content}\n${chunk}`,
    );
  }

  /** Replaces the text by what `change` makes of it; nobody else writes in between. */
  changeMemory(change: (content: string) => string): Promise<MemorySnapshot> {
    return this.#turns.run(async () => {
      const { filePath, content } = await this.#read();
      const changed = change(content);
      if (changed !== content) replaceFileSync(filePath, changed);
      return { filePath, content: changed };
    });
  }

  async #read(): Promise<MemorySnapshot> {
    const filePath = await this.ensureMemoryFile();
    return { filePath, content: await readFile(filePath, 'utf8') };
  }
}
