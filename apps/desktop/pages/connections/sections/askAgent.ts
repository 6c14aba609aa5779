/** Runs a request in the chat that no panel shows; one that still runs there is stopped first. */
export function askAgent(prompt: string): Promise<void> {
  return korvash.agent.startTask('', prompt);
}
