/*
 * Keeps the mode, the entries and the selected row of the menu. Listings are replaced through
 * #show, which also resets the selection and the status and raises the request number. The chat
 * picker is the one asynchronous path: it remembers that number before it waits and compares it
 * afterwards.
 */
import { makeAutoObservable, observableRef, runInAction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import { STORE_OPTIONS } from '../../stores/storeOptions.ts';
import { log } from '../chatLog.ts';
import {
  type MentionSuggestion,
  rankMentionSuggestions,
  toPassChatSuggestion,
} from './mentionSuggestions.ts';
import type { Mention } from './mentionTags.ts';

/** What the "@" menu of one composer lists. */
export class MentionMenuState {
  mode: 'closed' | 'mention' | 'pass-chat' = 'closed';
  entries: readonly MentionSuggestion[] = [];
  selectedIndex = 0;
  pickerStatus: 'loading' | 'failed' | 'ready' = 'ready';
  /** Rises whenever the menu shows something else, so that the picker's late answer is dropped. */
  #request = 0;
  readonly #store: AppStore;

  constructor(store: AppStore) {
    this.#store = store;
    makeAutoObservable(this, { entries: observableRef }, STORE_OPTIONS);
  }

  /** Lists the skills and tabs that fit; closes without a query, or when nothing fits. */
  suggest(query: string | undefined): void {
    const entries = query === undefined ? [] : rankMentionSuggestions(this.#candidates(), query);
    this.#show(entries.length > 0 ? 'mention' : 'closed', entries);
  }

  close(): void {
    this.#show('closed', []);
  }

  /**
   * Wraps around at both ends. Adding count keeps the remainder from going negative: with 3
   * entries, a step of -1 from index 0 gives (0 - 1 + 3) % 3 = 2.
   */
  moveSelection(step: 1 | -1): void {
    const count = this.entries.length;
    if (count > 0) this.selectedIndex = (this.selectedIndex + step + count) % count;
  }

  async openPassChatPicker(): Promise<void> {
    this.#show('pass-chat', []);
    // This has to follow #show, which sets the status to ready.
    this.pickerStatus = 'loading';
    // Read after #show has raised it, or the picker would drop its own answer.
    const request = this.#request;
    try {
      const sessions = await this.#store.chat.getAllChatHistory();
      const unit = this.#store.i18n.t.chat.history.messages;
      const entries = sessions.map((session) => toPassChatSuggestion(session, unit));
      if (request === this.#request) runInAction(() => this.#show('pass-chat', entries));
    } catch (error) {
      log.error('Failed to load chat history for pass-chat mention:', error);
      // A late failure is still logged, but it leaves the status of a newer listing alone.
      runInAction(() => {
        if (request === this.#request) this.pickerStatus = 'failed';
      });
    }
  }

  #show(mode: MentionMenuState['mode'], entries: readonly MentionSuggestion[]): void {
    this.#request++;
    this.mode = mode;
    this.entries = entries;
    this.selectedIndex = 0;
    this.pickerStatus = 'ready';
  }

  #candidates(): Mention[] {
    const { skills, settings, terminalTabs } = this.#store;
    // A skill is left out only when its setting is exactly false, so missing settings or a missing
    // entry count as enabled.
    const enabled = skills.filter(({ name }) => settings?.tools.skills?.[name] !== false);
    return [
      ...enabled.map(({ name }): Mention => ({ type: 'skill', name })),
      ...terminalTabs.map(({ id, title }): Mention => ({ type: 'terminal', name: title, id })),
    ];
  }
}
