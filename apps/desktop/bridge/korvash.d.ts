import type { DesktopBridgeApi } from '@tovrel/shared/desktop/DesktopBridgeApi.ts';
import type { PageIdentity } from '@tovrel/shared/desktop/wire.ts';

declare global {
  var korvash: DesktopBridgeApi;
  var korvashPage: PageIdentity;
  /** Between the bridge script and the shell only. */
  var korvashFiles: File[];
}
