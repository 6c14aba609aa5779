import type {
  AnswerOf,
  ArgumentsOf,
  PagePushChannel,
  PagePushes,
  RequestChannel,
} from '@tovrel/shared/desktop/channels.ts';
import type { MenuEntry } from '@tovrel/shared/desktop/wire.ts';
import type { TerminalScheme } from '@tovrel/shared/themes/themes.ts';
import type { Listeners } from '@tovrel/shared/util/Listeners.ts';

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Display {
  id: string;
  primary: boolean;
  bounds: Rect;
  workArea: Rect;
  scaleFactor: number;
  rotation: number;
  colorDepth: number;
}

/** Without a position the system chooses one. */
export type Placement = Pick<Rect, 'width' | 'height'> & Partial<Rect>;

/** The colours of window buttons that are drawn over the page. */
export interface TitleBarOverlay {
  color: string;
  symbolColor: string;
  height: number;
}

/** A wish: a shell that cannot draw its own frames keeps the system's. */
export interface WindowChrome {
  frame?: boolean;
  titleBar?: 'hidden' | 'inset';
  overlay?: TitleBarOverlay;
}

export interface WindowOptions {
  /** Windows of one kind open where the last of them was, until they are placed. */
  kind: string;
  query: Record<string, string>;
  /** Where it was at the last end. It opens there, and is placed once the displays are known. */
  lastBounds?: Partial<Rect>;
  /** Asked as the window opens, since displays may not be known before; without displays when they cannot be had. */
  place(displays: Display[]): Placement;
  minWidth: number;
  minHeight: number;
  /** The colours of the window until its page has read the settings. */
  scheme: TerminalScheme;
  chrome: WindowChrome;
}

export interface ShellPage {
  /** The same after a reload. */
  readonly id: number;
  /** Resolves when the page has loaded for the first time, or has failed to. */
  readonly loaded: Promise<void>;
  readonly destroyed: Listeners;
  /** Characters that were sent to the page and that it has not read yet. */
  readonly backlog: number;
  /** Tells that the backlog has shrunk. */
  readonly drained: Listeners;
  isDestroyed(): boolean;
  /** A page that is not listening yet, or any more, misses it. */
  send<Channel extends PagePushChannel>(channel: Channel, payload: PagePushes[Channel]): void;
}

export interface ShellWindow {
  readonly page: ShellPage;
  /** Tells the outer bounds when a move or a resize has come to rest. */
  readonly boundsChanged: Listeners<[Rect]>;
  /** Tells that the window is gone and the last message of its page has been handled. */
  readonly closed: Listeners;
  isDestroyed(): boolean;
  isMaximized(): Promise<boolean>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  focus(): Promise<void>;
  /** The page first reads what was sent to it, and unloads in order. */
  close(): Promise<void>;
  /** Answers the index of the entry that the user chooses. */
  popupMenu(entries: MenuEntry[]): Promise<number | null>;
  /** Absent where the frame is the system's. */
  setChromeColors?(overlay: TitleBarOverlay, backgroundColor: string): void;
}

export interface SaveDialogOptions {
  title: string;
  defaultName: string;
  filters: { name: string; extensions: string[] }[];
}

export interface PowerSaveBlocker {
  start(kind: string): number;
  isStarted(id: number): boolean;
  stop(id: number): void;
}

export type RequestHandler<Channel extends RequestChannel> = (
  page: ShellPage,
  ...args: ArgumentsOf<Channel>
) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>;

export type RequestHandlers<Channel extends RequestChannel = RequestChannel> = {
  [Name in Channel]: RequestHandler<Name>;
};

/** Windows and what else the desktop host needs of the system; nobody but its implementation knows what draws them. */
export interface DesktopShell {
  /** The user has started the application again. */
  readonly activated: Listeners;
  readonly allWindowsClosed: Listeners;
  /** The last thing that happens in this process. */
  readonly quitting: Listeners;
  readonly power: Listeners<['resume' | 'unlock-screen']>;
  /** Tells the names of the metrics that have changed. */
  readonly displayMetricsChanged: Listeners<[(keyof Display)[]]>;
  readonly powerSaveBlocker: PowerSaveBlocker;

  whenReady(): Promise<void>;
  /** Ends the process. */
  quit(exitCode?: number): Promise<never>;

  createWindow(options: WindowOptions): Promise<ShellWindow>;
  /** The open ones, oldest first. */
  windows(): ShellWindow[];
  windowOf(page: ShellPage): ShellWindow | undefined;

  /** One handler a channel; a request without one is refused. */
  handle(handlers: Partial<RequestHandlers>): void;
  /** Sends one push to many pages: to all, unless some are named. */
  broadcast<Channel extends PagePushChannel>(
    channel: Channel,
    payload: PagePushes[Channel],
    pages?: readonly ShellPage[],
  ): void;

  /** Answers the chosen path. A system without a dialog of its own asks in `page`. */
  showSaveDialog(options: SaveDialogOptions, page: ShellPage): Promise<string | null>;
  openExternal(url: string): Promise<void>;
  openPath(path: string): Promise<void>;
}
