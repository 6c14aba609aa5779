/*
 * Answers a page's bridge within the test's own process. `bridge` makes a function for each entry
 * of the channel table: a request is recorded and passed to the channel's handler, while a member
 * whose name starts with `on` subscribes to what the test sends with `push`. Arguments, answers
 * and pushes are copied on the way, so neither side can change an object that the other holds.
 * Handlers are looked up at each request, so replacing one also affects a bridge that is already
 * in use.
 */
import { setImmediate } from 'node:timers/promises';
import { deepMerge } from '@tovrel/backend/services/settings/deepMerge.ts';
import { migrateBackendSettings } from '@tovrel/backend/services/settings/migrateBackendSettings.ts';
import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import {
  type AnswerOf,
  type ArgumentsOf,
  BRIDGE_GROUPS,
  type PagePushChannel,
  type PagePushes,
  type RequestChannel,
} from '@tovrel/shared/desktop/channels.ts';
import type { DesktopBridgeApi } from '@tovrel/shared/desktop/DesktopBridgeApi.ts';
import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import type { UnsavedText } from '@tovrel/shared/desktop/unsavedTexts.ts';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_UI_SETTINGS } from '@tovrel/shared/settings/uiSettings.ts';

/**
 * A handler may answer at once or with a promise, as `#answer` awaits both.
 */
type Handlers = {
  [Channel in RequestChannel]?: (
    ...args: ArgumentsOf<Channel>
  ) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>;
};

/**
 * A migration with nothing left to wait for: ready, and not blocking.
 */
export const SETTLED_BARRIER: HistoryMigrationState = {
  status: 'done',
  phase: 'done',
  ready: true,
  active: false,
  blocking: false,
  detectedLegacy: false,
  title: '',
  message: '',
  completedUnits: 0,
  totalUnits: 0,
  percent: 100,
};

/**
 * The far side of the bridge for tests of a window's stores, typed by the table of channels. It keeps the two
 * settings documents and a tab list; any other request fails until the test gives it a handler.
 */
export class StandInHost {
  /**
   * Starts as an empty document that goes through the same migration as each later change in
   * `store`.
   */
  settings = migrateBackendSettings({});
  uiSettings = DEFAULT_UI_SETTINGS;
  terminals: DesktopTerminal[] = [];
  unsavedTexts: readonly UnsavedText[] = [];
  readonly #requests: { channel: string; args: unknown[] }[] = [];
  readonly #subscribers = new Set<{ channel: string; callback: (payload: unknown) => void }>();

  /**
   * The handlers read the fields when a request comes, so a test can assign new terminals or
   * settings at any time. A request to `agent:startTask` stays pending for good unless the test
   * has put another handler in its place beforehand.
   */
  readonly handlers: Handlers = {
    'historyMigration:getState': () => SETTLED_BARRIER,
    'historyMigration:waitUntilSettled': () => SETTLED_BARRIER,
    'settings:get': () => this.settings,
    'settings:set': (patch) => this.store(patch),
    'ui-settings:get': () => this.uiSettings,
    'ui-settings:set': (patch) => {
      this.uiSettings = deepMerge(this.uiSettings, patch);
    },
    'themes:getCustom': () => [],
    'terminal:list': () => ({ terminals: this.terminals }),
    'terminal:startWaiting': () => {},
    'terminal:listRunningCommands': () => [],
    'filesystem:listTransfers': () => [],
    'monitor:subscribe': () => ({ ok: true }),
    'monitor:start': () => ({ ok: true }),
    'agent:startTask': () => new Promise(() => {}),
    'agent:outlineChats': () => [],
    'agent:readTranscript': () => ({ messages: [], earlierCount: 0 }),
    'chats:list': () => ({}),
    'chats:show': () => {},
    'chats:close': () => {},
    'chats:setDraft': () => {},
    'unsavedTexts:take': () => this.unsavedTexts,
    'unsavedTexts:keep': (texts) => {
      this.unsavedTexts = texts;
    },
  };

  /** Changes the settings as another window or the agent would. */
  store(patch: SettingsPatch): void {
    // No page is told of the change; a test in which one should hear of it must also `push`.
    this.settings = migrateBackendSettings(deepMerge(this.settings, patch));
  }

  /** The arguments of every request on the channel so far. */
  requests<Channel extends RequestChannel>(channel: Channel): ArgumentsOf<Channel>[] {
    // Refused, deferred and unanswered requests are in here too, because each is recorded before
    // its handler is sought.
    return this.#requests
      .filter((made) => made.channel === channel)
      .map(({ args }) => args as ArgumentsOf<Channel>);
  }

  /**
   * Each subscriber gets a copy of its own. Without a subscriber the payload is lost, not kept for
   * later.
   */
  push<Channel extends PagePushChannel>(channel: Channel, payload: PagePushes[Channel]): void {
    for (const subscriber of this.#subscribers) {
      if (subscriber.channel === channel) subscriber.callback(structuredClone(payload));
    }
  }

  /** Requests on the channel wait until the test settles them, in the list that this answers. */
  defer<Channel extends RequestChannel>(channel: Channel): PromiseWithResolvers<AnswerOf<Channel>>[] {
    const waiting: PromiseWithResolvers<AnswerOf<Channel>>[] = [];
    Object.assign(this.handlers, {
      // `push` gives the new length, so the first request waits on index 1 - 1 = 0 and the second
      // on index 1. The test can settle them in any order.
      [channel]: () => waiting[waiting.push(Promise.withResolvers()) - 1]!.promise,
    });
    return waiting;
  }

  refuse(channel: RequestChannel, message: string): void {
    // The rejected promise is made only when a request comes; made beforehand, it would count as
    // an unhandled rejection.
    Object.assign(this.handlers, { [channel]: () => Promise.reject(new Error(message)) });
  }

  /** Resolves when every request that is not deferred has been answered and its answer handled. */
  settled(): Promise<void> {
    // Node.js empties its queue of promise callbacks before it runs an immediate, so chains of
    // promises alone are through by then. Work that waits for a timer or for input and output may
    // not be.
    return setImmediate();
  }

  bridge(): DesktopBridgeApi {
    const member = (name: string, channel: string) =>
      name.startsWith('on')
        ? (callback: (payload: unknown) => void) => {
            const subscriber = { channel, callback };
            // Each subscription is an object of its own, so one callback given twice is called
            // twice, and each is ended separately.
            this.#subscribers.add(subscriber);
            return () => this.#subscribers.delete(subscriber);
          }
        : (...args: unknown[]) => this.#answer(channel, args);
    const groups = Object.entries(BRIDGE_GROUPS).map(([group, members]) => [
      group,
      Object.fromEntries(Object.entries(members).map(([name, channel]) => [name, member(name, channel)])),
    ]);
    const bridge: DesktopBridgeApi = Object.fromEntries(groups);
    bridge.system.platform = 'linux';
    // Takes the session out of the answer. The request is recorded as `session:get` and fails
    // until the test adds a handler, as there is none by default.
    bridge.agent.getSessionSnapshot = async (id) =>
      ((await this.#answer('session:get', [id])) as AnswerOf<'session:get'>).session;
    return bridge;
  }

  async #answer(channel: string, given: unknown[]): Promise<unknown> {
    // Passing through JSON copies the arguments as they are now and drops what JSON cannot hold:
    // `[1, undefined]` arrives as `[1, null]`, and a member that is undefined disappears.
    const args: unknown[] = JSON.parse(JSON.stringify(given));
    this.#requests.push({ channel, args });
    const handler = Reflect.get(this.handlers, channel);
    // In an async method this rejects the request's promise, so the page meets it as a failed
    // request.
    if (!handler) throw new Error(`The test does not answer ${channel}.`);
    return structuredClone(await handler(...args));
  }
}
