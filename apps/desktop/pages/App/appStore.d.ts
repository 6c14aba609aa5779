import type { AppStore } from '../stores/AppStore.ts';

declare global {
  /** For the developer tools and for tests; no view reads it. */
  var appStore: AppStore;
}
