/** What automation hands to the agent, under the names by which tools find it in their context. */
export interface AutomationCollaborators {
  automationManager?: object;
  changeLedger?: object;
  triggerEngine?: { reloadFrom(triggers: readonly object[]): unknown };
}
