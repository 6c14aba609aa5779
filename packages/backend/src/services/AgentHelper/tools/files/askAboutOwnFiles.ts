import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

export interface FileChange {
  terminalId: string;
  tabName: string;
  toolName: string;
  /** Where the tool would write. */
  paths: readonly string[];
  /** Where it would copy them to, if it only reads there. */
  copiedTo?: string;
  /** Shows what it would write there. */
  describe?: () => string;
}

/**
 * Has the user decide when a tool would write to Tovrel's own files, by which the agent could give itself any leave, or hand
 * their secrets to another machine.
 * Answers whether there was anything to ask, and fails when the change must not be made.
 */
export async function askAboutOwnFiles(
  { terminalId, tabName, toolName, paths, copiedTo, describe }: FileChange,
  context: ToolExecutionContext,
): Promise<boolean> {
  const { ownFiles, terminalService, commandPolicyService, commandPolicyMode } = context;
  const { sessionId, messageId, sendEvent, signal } = context;
  const resolved = await Promise.all(
    paths.map((path) => terminalService.resolvePathForFileSystem(terminalId, path)),
  );
  // On another machine, a directory of the same name holds something else.
  const isWhole = copiedTo !== undefined && terminalService.getTerminalConfig(terminalId)?.type === 'local';
  const areOwn = await Promise.all(resolved.map((path) => ownFiles.includes(path, isWhole)));
  const own = resolved.filter((_, index) => areOwn[index]);
  if (own.length === 0) return false;
  const names = own.join(', ');
  const [asked, rejected, forbidden] =
    copiedTo === undefined
      ? ['Write to', 'writing to', 'writes there']
      : [`Copy to ${copiedTo}:`, `copying to ${copiedTo}:`, 'copies them to another machine'];
  if (commandPolicyMode === 'safe') {
    throw new Error(
      `Tovrel keeps its own rules, settings and secrets in ${names}. In the "safe" mode of the command policy no tool ${forbidden}.`,
    );
  }
  const question = `${asked} ${names}, where Tovrel keeps its own rules, settings and secrets`;
  const isAllowed = await commandPolicyService.requestApproval({
    ...{ sessionId, messageId, sendEvent, signal, toolName, tabName },
    command: describe ? `${question}:\n\n${describe()}` : question,
  });
  if (!isAllowed)
    throw new Error(
      `User rejected ${rejected} ${names}, where Tovrel keeps its own rules, settings and secrets.`,
    );
  return true;
}
