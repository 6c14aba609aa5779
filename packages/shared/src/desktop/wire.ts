import type { TerminalScheme } from '../themes/themes.ts';
import type { DesktopPlatform } from './system.ts';

// How the bridge script and the desktop shell talk to each other: frames on one WebSocket a page, in JSON but for long output.

/** Takes the socket, and by POST the messages for which a page waits without going on. */
export const BRIDGE_PATH = '/bridge';

/** What the shell's guard of a PDF tells the page around it, once the viewer has loaded. */
export const PDF_IS_GUARDED = 'korvash:pdf-is-guarded';

/** What the shell has put into the page as the global `korvashPage`, before any script runs. */
export interface PageIdentity {
  id: number;
  platform: DesktopPlatform;
  /** The colours until the page has read the settings. */
  scheme: TerminalScheme;
}

/** A page says how far it has read whenever it has read this many more characters. */
export const RECEIPT_STEP_CHARS = 64 * 1024;

export interface MenuEntry {
  label: string;
  enabled: boolean;
}

/** What the shell has no means of its own for, and asks of the bridge script. */
export interface PageQuestions {
  /** The answer shows that the page has dealt with everything before it. */
  caughtUp(): null;
  /** Answers the index of the chosen entry. */
  menu(entries: MenuEntry[]): number | null;
  /** `taken` is the path that was chosen before, where a file stands already. */
  savePath(title: string, folder: string, name: string, taken?: string): PathChoice | null;
}

export interface PathChoice {
  folder: string;
  name: string;
  replaces: boolean;
}

/** What the bridge script has no means of its own for, and asks of the shell. */
export interface ShellRequests {
  'shell:openExternal'(url: string): void;
  /** The window has got the focus, or the user has pressed something in it. */
  'shell:turnedTo'(isPress: boolean): void;
  /** A new window can take keys. Answers when it has them, or somebody types elsewhere by then. */
  'shell:takeKeys'(): void;
  /** The window may have been moved or resized. */
  'shell:measure'(): void;
  /** The paths of the files in the global `korvashFiles`, empty for those that have none. */
  'shell:locateFiles'(count: number): string[];
}

export type PageFrame =
  | { type: 'request'; id: number; channel: string; args: unknown[] }
  | { type: 'reply'; id: number; value: unknown }
  | { type: 'receipt'; chars: number };

export type HostFrame =
  | { type: 'answer'; id: number; value?: unknown }
  | { type: 'failure'; id: number; message: string }
  /** The answer is to be fetched, once, so that it holds up nothing behind it. */
  | { type: 'download'; id: number; path: string }
  | { type: 'push'; channel: string; payload?: unknown }
  | { type: 'question'; id: number; name: keyof PageQuestions; args: unknown[] };
