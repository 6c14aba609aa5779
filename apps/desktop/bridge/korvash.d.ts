import type { DesktopBridgeApi } from '@tovrel/shared/desktop/DesktopBridgeApi.ts';

declare global {
  var korvash: DesktopBridgeApi;
}
