import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { autorun, makeAutoObservable, runInAction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { parseStoredJson, sharedStore } from '../../stores/windows/textStores.ts';

const UNSAVED_KEY = 'korvash.unsavedMemory';

interface Unsaved {
  text: string;
  basedOn: MemorySnapshot;
}

/**
 * The text of the memory editor: the file's, until the user changes it; then theirs, until they save or reload. What
 * somebody else has written meanwhile is shown beside it before it can be replaced. It outlives the window.
 */
export class MemoryDraft {
  isBusy = false;
  private unsaved = readUnsaved();
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, {}, STORE_OPTIONS);
    autorun(() => {
      if (this.unsaved) sharedStore.set(UNSAVED_KEY, JSON.stringify(this.unsaved));
      else sharedStore.remove(UNSAVED_KEY);
    });
  }

  get text(): string {
    return this.unsaved?.text ?? this.#store.memoryContent;
  }

  /** Before that the editor is empty for want of an answer, and saving it would empty the file. */
  get isLoaded(): boolean {
    return this.#store.memoryFilePath !== '';
  }

  /** The agent, another window or another agent setting has changed the file under unsaved text. */
  get isOutdated(): boolean {
    if (!this.unsaved || this.isBusy || !this.isLoaded) return false;
    const { filePath, content } = this.unsaved.basedOn;
    return filePath !== this.#store.memoryFilePath || content !== this.#store.memoryContent;
  }

  edit(text: string): void {
    const { memoryFilePath: filePath, memoryContent: content } = this.#store;
    this.unsaved =
      text === content ? null : { text, basedOn: this.unsaved?.basedOn ?? { filePath, content } };
  }

  reloadMemory(): Promise<void> {
    return this.#follow(this.#store.loadMemory(), () => true);
  }

  saveMemory(): Promise<void> {
    const { text } = this;
    return this.#follow(this.#store.saveMemoryContent(text), ({ content }) => content === text);
  }

  /** No snapshot is a failure, which the user's text survives. */
  async #follow(
    answer: Promise<MemorySnapshot | null>,
    isSettled: (snapshot: MemorySnapshot) => boolean,
  ): Promise<void> {
    this.isBusy = true;
    const snapshot = await answer;
    runInAction(() => {
      if (snapshot && isSettled(snapshot)) this.unsaved = null;
      this.isBusy = false;
    });
  }
}

function readUnsaved(): Unsaved | null {
  const { text, basedOn } = asRecord(parseStoredJson(sharedStore.get(UNSAVED_KEY)));
  const { filePath, content } = asRecord(basedOn);
  if (typeof text !== 'string' || typeof filePath !== 'string' || typeof content !== 'string') return null;
  return { text, basedOn: { filePath, content } };
}
