/** Runs a request in a chat of its own, which stands in the chat history alone. */
export function askAgent(prompt: string): Promise<void> {
  return korvash.agent.startTask('', prompt);
}
