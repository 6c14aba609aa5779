import type { Services } from './buildServices.ts';

/** The place of the ledgers, the dashboard, the plugins and their feeds; there are none yet. */
export function attachObservability(_services: Services): void {}
