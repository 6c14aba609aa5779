import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

/**
 * Looks, before a command is typed, whether the tab's shell has taken the place of one that the chat has used. The function
 * that it answers gives the note for the command's result, once.
 */
export function watchForNewShell(
  { terminalService, sessionId, hasUsedTab }: ToolExecutionContext,
  terminalId: string,
): () => string {
  const newShell = terminalService.getNewShell(terminalId, sessionId);
  // To whoever has not used the tab, its present shell is the first.
  if (newShell && !hasUsedTab(terminalService.getTerminalOrThrow(terminalId))) newShell.tell();
  return () => {
    if (!newShell?.tell()) return '';
    const where = newShell.directory
      ? `The command began in ${newShell.directory}`
      : 'It began in its start directory';
    return `[Note: This tab has a new shell, since its last one has ended. ${where}, and without the variables that were set before.]\n`;
  };
}
