import type { DesktopBridgeApi } from '@tovrel/shared/desktop/DesktopBridgeApi.ts';
import type { PageIdentity } from '@tovrel/shared/desktop/wire.ts';

declare global {
  var korvash: DesktopBridgeApi;
  var korvashPage: PageIdentity;
  /** Answers the keys that were pressed since the window opened, and lets the page have all that follow. */
  var korvashFirstKeys: () => KeyboardEventInit[];
  /** Between the bridge script and the shell only. */
  var korvashFiles: File[];
}
