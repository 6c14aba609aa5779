import type { ImageAttachmentRef } from '../chat/agentEvents.ts';
import type { HistoryMigrationState } from '../chat/historyMigration.ts';
import type { SaveImageAttachmentPayload } from '../chat/imageAttachments.ts';

export type DesktopPlatform = 'win32' | 'darwin' | 'linux';

export interface VersionInfo {
  /** "up-to-date" also when no latest version is known. */
  status: 'up-to-date' | 'update-available';
  currentVersion: string;
  latestVersion?: string;
  downloadUrl: string;
  /** The manifest's notes as they came. */
  releaseNotes?: unknown;
  /** Milliseconds since the epoch; 0 when there never was a check. */
  checkedAt: number;
  /** The product's web site. */
  sourceUrl: string;
  /** Why the last check failed. */
  warning?: string;
}

export interface MobileWebStatus {
  running: boolean;
  /** Set in a build without the pages that it would serve. */
  isMissing?: true;
  /** This and `urls` only while it runs. */
  port?: number;
  urls?: string[];
}

export interface SystemRequests {
  /** Anything but an http or https address is ignored. */
  'system:openExternal'(url: string): void;
  'system:saveImageAttachment'(payload: SaveImageAttachmentPayload): ImageAttachmentRef;
  'gateway:isSameMachine'(): { sameMachine: boolean };
  'historyMigration:getState'(): HistoryMigrationState;
  /** Until this has answered with a state that is no error, the host serves no other area. */
  'historyMigration:waitUntilSettled'(): HistoryMigrationState;
  'version:getState'(): VersionInfo;
  'version:check'(): VersionInfo;
  'mobileWeb:getStatus'(): MobileWebStatus;
  'mobileWeb:start'(): MobileWebStatus;
  'mobileWeb:stop'(): { ok: true };
  /** Null leaves the choice to the system. */
  'mobileWeb:setPort'(port: number | null): { ok: true };
}

export interface SystemPushes {
  'historyMigration:state': HistoryMigrationState;
}

export const SYSTEM_GROUPS = {
  system: { openExternal: 'system:openExternal', saveImageAttachment: 'system:saveImageAttachment' },
  gateway: { isSameMachine: 'gateway:isSameMachine' },
  historyMigration: {
    getState: 'historyMigration:getState',
    waitUntilSettled: 'historyMigration:waitUntilSettled',
    onStateChanged: 'historyMigration:state',
  },
  version: { getState: 'version:getState', check: 'version:check' },
  mobileWeb: {
    getStatus: 'mobileWeb:getStatus',
    start: 'mobileWeb:start',
    stop: 'mobileWeb:stop',
    setPort: 'mobileWeb:setPort',
  },
} as const;
