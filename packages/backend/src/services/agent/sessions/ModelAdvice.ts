/** Tells the user where this host has its models set. All but the first stand inside another sentence. */
export interface ModelAdvice {
  /**
   * A complete sentence of its own, with capital and full stop.
   */
  readonly chooseProfile: string;
  readonly offerFewerTools: string;
  /**
   * Takes the name the user gave the model, not its id. The result has no full stop, since the
   * caller closes the sentence.
   */
  addKey(modelName: string): string;
  correctKey(modelName: string): string;
  correctWindow(modelName: string): string;
}

/**
 * For "apiKey" and "Main" this gives: set "apiKey" of "Main" under "models.items" in the settings.
 */
const setMember = (member: string, modelName: string) =>
  `set "${member}" of "${modelName}" under "models.items" in the settings`;

export const SERVER_MODEL_ADVICE: ModelAdvice = {
  chooseProfile:
    'Choose one in the settings, or start the server with KORBACKEND_MODEL, KORBACKEND_API_KEY and KORBACKEND_BASE_URL set.',
  offerFewerTools:
    'Set "enable" to false for the servers in mcp.json, or for the members of "tools.builtIn" in the settings, that you can do without.',
  addKey: (modelName) => `${setMember('apiKey', modelName)}, or start the server with KORBACKEND_API_KEY set`,
  correctKey: (modelName) => setMember('apiKey', modelName),
  correctWindow: (modelName) => `${setMember('maxTokens', modelName)} to the size of the model's window`,
};
