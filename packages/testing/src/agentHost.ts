/*
 * Runs the backend's services inside the test's process, with their stores in one directory and
 * their models at an address that the caller gives. The constructor builds the services, attaches
 * the run ledger, registers a client at the gateway and then writes the settings. Agent events
 * that reach this client are added to one list and wake those who wait, so looking back and
 * waiting for the next event both read the same list. `startAgentHost` puts a scripted model
 * behind the host and ties the end of both to the test.
 */
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { buildServices, type Services } from '@tovrel/backend/runtimes/buildServices.ts';
import { openServerStores } from '@tovrel/backend/runtimes/korbackend/openServerStores.ts';
import {
  AGENT_RUN_LEDGER_FILE_NAME,
  AgentRunLedger,
} from '@tovrel/backend/services/history/agentRunLedger.ts';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type {
  BackendSettings,
  ModelItem,
  ModelProfile,
  SettingsPatch,
} from '@tovrel/shared/settings/settings.ts';
import { type ScriptedModel, type ScriptedModelOptions, startScriptedModel } from './model/scriptedModel.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

export interface AgentHostOptions {
  /** Holds everything that the host stores. */
  directory: string;
  /**
   * Each model entry gets this address and key, unless its own changes name others.
   */
  baseUrl: string;
  apiKey: string;
  /** Further model entries, or changes to "main", by their ids. */
  models?: Record<string, Partial<ModelItem>>;
  /**
   * Laid over the only profile, which otherwise uses the model "main".
   */
  profile?: Partial<ModelProfile>;
  /**
   * A `models` member in here has no effect, as the constructor puts its own in that place.
   */
  settings?: SettingsPatch;
}

/** The services of a headless server, without a network: its gateway has one client in the process. */
export class AgentHost {
  readonly services: Services;
  readonly terminalService: Services['terminalService'];
  readonly settingsService: Services['settingsService'];
  readonly chatHistory: Services['chatHistoryService'];
  readonly uiHistory: Services['uiHistoryService'];
  readonly agent: Services['agentService'];
  readonly gateway: Services['gatewayService'];
  readonly ledger: AgentRunLedger;
  /** What the client has seen, in order. */
  readonly events: { sessionId: string; event: AgentEvent }[] = [];
  readonly #watchers = new Set<() => void>();

  constructor({ directory, baseUrl, apiKey, models = {}, profile, settings = {} }: AgentHostOptions) {
    this.services = buildServices({
      name: 'korbackend',
      dataDir: directory,
      stores: openServerStores(directory),
    });
    this.terminalService = this.services.terminalService;
    this.settingsService = this.services.settingsService;
    this.chatHistory = this.services.chatHistoryService;
    this.uiHistory = this.services.uiHistoryService;
    this.agent = this.services.agentService;
    this.gateway = this.services.gatewayService;
    this.ledger = new AgentRunLedger({ filePath: join(directory, AGENT_RUN_LEDGER_FILE_NAME) });
    // Leaves the closing of the ledger to the disposal of the resources, which is the last step of
    // `close`.
    this.services.resources.defer(() => this.ledger.close());
    this.agent.setAgentRunLedger(this.ledger);
    this.gateway.registerTransport({
      id: 'client',
      type: 'test',
      // Only agent events are kept; what the gateway sends in these two ways is dropped.
      send() {},
      sendUIUpdate() {},
      emitEvent: ({ sessionId, payload: event }) => {
        // The event must be in the list before the watchers look, because they are given no event
        // and search the list themselves.
        this.events.push({ sessionId, event });
        for (const look of this.#watchers) look();
      },
    });
    // "main" exists even when the caller names no models. With `{ main: { maxTokens: 1000 }, fast:
    // {} }` there are two items: "main" with a limit of 1000 and "fast" with the default of
    // 200000.
    this.changeSettings({
      ...settings,
      models: {
        items: Object.entries({ main: {}, ...models }).map(([id, changes]) =>
          createModelItem({ id, name: id, model: id, baseUrl, apiKey, ...changes }),
        ),
        profiles: [{ id: 'profile', name: 'Profile', globalModelId: 'main', ...profile }],
        activeProfileId: 'profile',
      },
    });
  }

  /** Writes the settings as a user would, and lets the agent know. */
  changeSettings(patch: SettingsPatch<BackendSettings>): void {
    // The agent is handed the settings as read back from the service, since the patch may hold
    // only some of them.
    this.settingsService.setSettings(patch);
    this.agent.updateSettings(this.settingsService.getSettings());
  }

  /** Opens a bash tab called "Local" in `directory`, which is also its home. */
  async openTab(directory: string): Promise<string> {
    // This changes the variable for the whole test process, and it stays so after the tab is
    // closed.
    process.env.HOME = directory;
    const { id } = await this.terminalService.createTerminal({
      type: 'local',
      id: 'local-1',
      title: 'Local',
      cols: 100,
      rows: 30,
      shell: '/bin/bash',
      cwd: directory,
    });
    return id;
  }

  /** The session's events of one type, oldest first. */
  eventsOf<Type extends AgentEvent['type']>(
    sessionId: string,
    type: Type,
  ): Extract<AgentEvent, { type: Type }>[] {
    return this.events
      .filter((entry) => entry.sessionId === sessionId && entry.event.type === type)
      .map(({ event }) => event as Extract<AgentEvent, { type: Type }>);
  }

  /** Resolves with the first event of the type that the session's client sees from now on. */
  nextEvent<Type extends AgentEvent['type']>(
    sessionId: string,
    type: Type,
  ): Promise<Extract<AgentEvent, { type: Type }>> {
    // The count is taken at the call: if two such events were seen, the promise waits for index 2,
    // the third. Call this before the action that causes the event, or an event that comes in
    // between is counted as old.
    const seen = this.eventsOf(sessionId, type).length;
    return new Promise((resolve) => {
      const look = () => {
        const event = this.eventsOf(sessionId, type)[seen];
        if (!event) return;
        // A Set may lose a member while it is being walked, so a watcher can remove itself from
        // within the loop that calls it.
        this.#watchers.delete(look);
        resolve(event);
      };
      this.#watchers.add(look);
    });
  }

  /**
   * A list of its own, in the order of the stored map; empty when the history has no such session.
   */
  storedMessages(sessionId: string): ChatMessage[] {
    return [...(this.chatHistory.loadSession(sessionId)?.messages.values() ?? [])];
  }

  /**
   * The gateway stops first, then the tabs and the tool servers. The resources come last, so the
   * ledger is still open while the others wind down.
   */
  async close(): Promise<void> {
    await this.gateway.shutdown();
    for (const { id } of this.terminalService.getDisplayTerminals()) this.terminalService.kill(id);
    await this.services.mcpToolService.stopAll();
    this.services.resources.dispose();
  }
}

function createModelItem(
  members: Pick<ModelItem, 'id' | 'name' | 'model' | 'baseUrl' | 'apiKey'>,
): ModelItem {
  // The members are spread last, so that whatever an entry changes wins over these defaults, even
  // members that the parameter's type does not name.
  return {
    maxTokens: 200_000,
    structuredOutputMode: 'auto',
    supportsStructuredOutput: false,
    supportsObjectToolChoice: false,
    ...members,
  };
}

/** A host whose model is scripted by the test; both end with it, and a faulty request fails it. */
export async function startAgentHost(
  t: TestContext,
  options: Partial<AgentHostOptions> & { model?: ScriptedModelOptions } = {},
): Promise<{ host: AgentHost; model: ScriptedModel; directory: string }> {
  const directory = options.directory ?? temporaryDirectory(t);
  const model = await startScriptedModel(options.model);
  const { baseUrl, apiKey } = model;
  // The options follow the model's address and key, so a test can point the host elsewhere.
  // `directory` stands last, because an option given as undefined would otherwise undo the
  // temporary one.
  const host = new AgentHost({ baseUrl, apiKey, ...options, directory });
  // The host goes first, so the model can still answer it while it shuts down.
  t.after(async () => {
    await host.close();
    await model.close();
  });
  return { host, model, directory };
}
