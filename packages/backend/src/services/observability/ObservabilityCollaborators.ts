import type { ObservabilityHandle } from './createObservability.ts';

/** What observability hands to the agent, under the name by which tools find it in their context. */
export interface ObservabilityCollaborators {
  observability?: ObservabilityHandle;
}
