import type { Automation } from '@tovrel/backend/runtimes/attachAutomation.ts';
import type { Services } from '@tovrel/backend/runtimes/buildServices.ts';
import type { WebSocketGatewayControlService } from '@tovrel/backend/services/Gateway/websocket/WebSocketGatewayControlService.ts';
import type { OpenChats } from './chats/OpenChats.ts';
import type { UnsavedTexts } from './editor/UnsavedTexts.ts';
import type { HistoryMigrationCoordinator } from './HistoryMigrationCoordinator.ts';
import type { DesktopShell } from './shell/DesktopShell.ts';
import type { WindowStores } from './storage/openWindowStores.ts';
import type { MobileWebServerService } from './system/MobileWebServerService.ts';
import type { DesktopWindows } from './windows/DesktopWindows.ts';

/** What stands when the main window opens, and the places of what is built behind its waiting screen. */
export interface DesktopHost extends WindowStores {
  readonly shell: DesktopShell;
  readonly barrier: HistoryMigrationCoordinator;
  readonly windows: DesktopWindows;
  /** Holds the settings, the tab list and attached pictures. */
  readonly userDataDir: string;
  /** Holds the history, the ledgers and most files that users edit; the same unless the environment names another. */
  readonly storeDir: string;

  services?: Services;
  openChats?: OpenChats;
  unsavedTexts?: UnsavedTexts;
  automation?: Automation;
  gatewayControl?: WebSocketGatewayControlService;
  mobileWebServer?: MobileWebServerService;
}
