import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import { FILE_TRANSFER_TERMINAL_STATUSES } from '@tovrel/shared/terminals/fileTransfers.ts';
import { makeAutoObservable } from 'mobx';
import type { ChatStore } from '../chat/ChatStore.ts';
import type { EditorRecovery } from '../editor/EditorRecovery.ts';
import type { FileEditorStore } from '../editor/FileEditorStore.ts';
import { log, orLogged } from '../storeLog.ts';
import { STORE_OPTIONS } from '../storeOptions.ts';
import type { TerminalInventory } from '../terminals/TerminalInventory.ts';
import type { FileTransfers } from '../transfers/FileTransfers.ts';

/** What would be lost with the window. */
interface Losses {
  /** Each with the name of its tab. */
  commands: readonly string[];
  /** The titles of chats whose agent is at work. */
  agents: readonly string[];
  /** What is copied or moved, and where to. */
  transfers: readonly string[];
  /** The paths of files and the names of forms. */
  unsaved: readonly string[];
}

interface Collaborators {
  chat: ChatStore;
  inventory: TerminalInventory;
  transfers: FileTransfers;
  fileEditor: FileEditorStore;
  recovery: EditorRecovery;
  /** The tabs of other windows go on in the main one. */
  isMainWindow: boolean;
}

/** Whether the window may close, and the question to the user when something would be lost. */
export class WindowClosing {
  question: Losses | null = null;
  /** Each names the forms of a view that hold what was typed and not saved. */
  readonly forms = new Set<() => readonly string[]>();
  /** Nothing is lost: the page comes back with all that it had. */
  #isReloading = false;
  /** Unsaved text is there again at the next start, and nobody can keep what runs in the tabs. */
  #isHostEnding = false;
  #isAgreed = false;
  readonly #with: Collaborators;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  follow(): void {
    korvash.windowing.onHostEnding(() => {
      this.#isHostEnding = true;
      this.#with.recovery.report();
    });
    korvash.windowing.onCloseAsked(() => log.inBackground('Asking before the window closes', this.ask()));
    addEventListener('pagehide', this.#with.recovery.report);
    navigation.addEventListener('navigate', ({ navigationType }) => {
      this.#isReloading = navigationType === 'reload';
    });
  }

  /** For the page's last moment: false when the window must stay until the host or the user has answered. */
  mayClose(): boolean {
    const isAtEase = this.#isAgreed || this.#isReloading || this.#isHostEnding;
    return isAtEase || !(this.endsWork || this.unsaved.length > 0);
  }

  private get endsWork(): boolean {
    const { inventory, isMainWindow } = this.#with;
    const hasTabs = inventory.terminalTabs.some((tab) => tab.runtimeState !== 'exited');
    return isMainWindow && (hasTabs || this.agents.length > 0);
  }

  private get agents(): string[] {
    const { sessions, untended } = this.#with.chat;
    const atWork = [...sessions, ...untended].filter(({ isSessionBusy }) => isSessionBusy);
    return atWork.map(({ title }) => normalizeSessionTitleText(title));
  }

  private get transfers(): string[] {
    return Object.values(this.#with.transfers.fileTransferTasks)
      .filter(({ status }) => !FILE_TRANSFER_TERMINAL_STATUSES.includes(status))
      .map(({ itemNames, targetTerminalName }) => `${itemNames.join(', ')} -> ${targetTerminalName}`);
  }

  private get unsaved(): string[] {
    const { dirty, filePath } = this.#with.fileEditor;
    return [...(dirty && filePath ? [filePath] : []), ...[...this.forms].flatMap((names) => names())];
  }

  stay(): void {
    this.question = null;
  }

  close(): void {
    this.#isAgreed = true;
    // Else it would be there again at the next start.
    this.#with.fileEditor.clear();
    this.#with.recovery.report();
    log.inBackground('Closing the window', korvash.windowControls.close());
  }

  /** For a window that its user wants to close and that has stayed. It closes when nothing is lost. */
  async ask(): Promise<void> {
    const { inventory } = this.#with;
    const { endsWork } = this;
    const running = endsWork
      ? await orLogged('Failed to list the commands:', korvash.terminal.listRunningCommands)
      : [];
    const commands = (running ?? []).map(({ terminalId, command }) =>
      [inventory.getTerminalTab(terminalId)?.title, command].filter(Boolean).join(': '),
    );
    const { unsaved } = this;
    const [agents, transfers] = endsWork ? [this.agents, this.transfers] : [[], []];
    const losses = { commands, agents, transfers, unsaved };
    if (Object.values(losses).some(({ length }) => length > 0)) this.setQuestion(losses);
    else this.close();
  }

  setQuestion(losses: Losses): void {
    this.question = losses;
  }
}
