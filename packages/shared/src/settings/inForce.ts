import type { GatewayAccessMode } from './settings.ts';

/** The files of the agent and the window that people edit by hand. */
export type EditedFileName = 'commandPolicy' | 'mcpServers' | 'accessTokens' | 'customThemes';

/** A file that cannot be read as it stands. */
export interface UnreadableFile {
  path: string;
  /** What is wrong with it, and where. */
  reason: string;
  /** What it said before stays in force; otherwise it counts as empty. */
  keepsFormer: boolean;
}

export interface GatewayInForce {
  /** False for a gateway that is switched off, and for one that cannot listen on its port. */
  running: boolean;
  access: GatewayAccessMode;
  port: number;
}

/** What the host applies, where that can differ from what the settings and the files say. */
export interface InForce {
  unreadable: Partial<Record<EditedFileName, UnreadableFile>>;
  gateway: GatewayInForce;
}

export function describeUnreadable({ path, reason }: UnreadableFile): string {
  return `${path} cannot be read: ${reason}`;
}
