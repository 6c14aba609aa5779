import type { Services } from './buildServices.ts';

/** The place of the catalogue of scripts and playbooks, the change ledger, the triggers and the scheduler; there are none yet. */
export function attachAutomation(_services: Services): void {}
