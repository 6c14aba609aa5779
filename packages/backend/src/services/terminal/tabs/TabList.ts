import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { RenderableTerminal, TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { TabStateStorage } from '../collaborators.ts';
import type { TerminalLook } from '../output/HeadlessScreen.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import { TabMetadata } from './TabMetadata.ts';
import { TabStatePersistence } from './TabStatePersistence.ts';
import type { TerminalTab } from './TerminalTab.ts';

/** The open tabs in their order, as everybody else learns of them: events, the saved list, what they run on. */
export class TabList {
  readonly persistence: TabStatePersistence;
  /** How windows show the tabs, once there are any. */
  look: TerminalLook | undefined;
  readonly #events: TerminalEvents;
  readonly #metadata: TabMetadata;
  readonly #tabs = new Map<string, TerminalTab>();

  constructor(events: TerminalEvents, store: TabStateStorage | undefined) {
    this.#events = events;
    this.persistence = new TabStatePersistence(store, () =>
      this.all()
        .filter((tab) => !tab.belongsToRun)
        .map((tab) => ({ id: tab.record.id, config: withDirectory(tab) })),
    );
    this.#metadata = new TabMetadata(
      (tab) => this.isOpen(tab),
      () => this.announce(),
    );
  }

  all(): TerminalTab[] {
    return [...this.#tabs.values()];
  }

  get(terminalId: string): TerminalTab | undefined {
    return this.#tabs.get(terminalId);
  }

  /** Fails with "Terminal ID not found". */
  getOrThrow(terminalId: string): TerminalTab {
    const tab = this.#tabs.get(terminalId);
    if (!tab) throw new Error(`Terminal ${terminalId} not found`);
    return tab;
  }

  has(terminalId: string): boolean {
    return this.#tabs.has(terminalId);
  }

  /** Whether the tab is still there, and not another one under its id. */
  isOpen(tab: TerminalTab): boolean {
    return this.#tabs.get(tab.record.id) === tab;
  }

  add(tab: TerminalTab): void {
    this.#tabs.set(tab.record.id, tab);
  }

  remove(tab: TerminalTab): void {
    this.#tabs.delete(tab.record.id);
  }

  useLook(look: TerminalLook): void {
    this.look = look;
    for (const { screen } of this.#tabs.values()) screen.useLook(look);
  }

  /** Every tab as clients see it; fields without a value are absent. */
  renderable(): RenderableTerminal[] {
    return this.all().map(({ record }) => renderableTerminal(record));
  }

  announce(): void {
    this.#events.send('terminal:tabs', { terminals: this.renderable() });
  }

  announceAndSave(): void {
    this.announce();
    this.persistence.schedule();
  }

  /** Takes over what is known of the tab's machine; answers whether clients should hear of it. */
  learnMetadata(tab: TerminalTab): boolean {
    return this.#metadata.refresh(tab);
  }

  refreshMetadata(tab: TerminalTab): void {
    if (this.learnMetadata(tab)) this.announce();
  }
}

function renderableTerminal(record: TerminalRecord): RenderableTerminal {
  const { id, title, type, cols, rows, runtimeState, lastExitCode, remoteOs, systemInfo, reconnectState } =
    record;
  return {
    id,
    title,
    type,
    cols,
    rows,
    runtimeState,
    ...(lastExitCode !== undefined && { lastExitCode }),
    ...(remoteOs && { remoteOs }),
    ...(systemInfo && { systemInfo }),
    ...(reconnectState && { reconnectState }),
  };
}

/** A local tab opens again where its shell is now. */
function withDirectory({ record, config, backend }: TerminalTab): TerminalConfig {
  return config.type === 'local' ? { ...config, cwd: backend.getCwd(record.ptyId) ?? config.cwd } : config;
}
