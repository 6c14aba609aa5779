/** Runs a request in a chat of its own, which no panel shows unasked. */
export function askAgent(chatId: string, prompt: string): Promise<void> {
  return korvash.agent.startTask(chatId, prompt);
}
