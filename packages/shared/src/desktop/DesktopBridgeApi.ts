import type { GatewaySessionSnapshot } from '../chat/chatView.ts';
import type {
  AnswerOf,
  ArgumentsOf,
  BRIDGE_GROUPS,
  PagePushChannel,
  PagePushes,
  RequestChannel,
} from './channels.ts';
import type { SyncSettingsPatch } from './settings.ts';
import type { DesktopPlatform } from './system.ts';

type Groups = typeof BRIDGE_GROUPS;

/** Answers a function that ends the subscription. */
type Subscription<Channel> = Channel extends PagePushChannel
  ? (callback: (payload: PagePushes[Channel]) => void) => () => void
  : never;

/** Is rejected with the message of the host's failure. */
type Request<Channel> = Channel extends RequestChannel
  ? (...args: ArgumentsOf<Channel>) => Promise<AnswerOf<Channel>>
  : never;

/** The members that do nothing but pass on. */
export type ForwardingMembers = {
  [Group in keyof Groups]: {
    -readonly [Name in keyof Groups[Group]]: Name extends `on${string}`
      ? Subscription<Groups[Group][Name]>
      : Request<Groups[Group][Name]>;
  };
};

/** The global `korvash`: the only road between a window's page and the desktop host. */
export type DesktopBridgeApi = ForwardingMembers & {
  system: {
    platform: DesktopPlatform;
    /** Set by a shell whose windows have no frame of the system, so that the top bar has to stand in for it. */
    frameless?: boolean;
    /** Where a file that was dropped or pasted into the page lies on this machine; empty when that is not known. */
    getPathForFile(file: File): string;
    /** Drags local files out to other programs; absent where the shell cannot do that. */
    startFileDrag?(filePaths: string[]): void;
  };
  settings: {
    /** For a page that is unloading, where a request might never leave. */
    setSync(patch: SyncSettingsPatch): void;
  };
  agent: {
    /** Fails for a session that does not exist. */
    getSessionSnapshot(sessionId: string): Promise<GatewaySessionSnapshot | null>;
  };
};
