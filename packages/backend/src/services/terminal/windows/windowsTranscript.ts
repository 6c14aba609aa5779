import { toLines, toWindowsPath, type WindowsPromptContext } from './windowsPromptText.ts';

/*
 * A command that PowerShell runs inside its prompt function leaves no trace on the screen. The tab shows these texts
 * instead: the prompt with the command, then the output, then a fresh prompt.
 */

const ERASE_LINE = '\x1b[2K\r';

/** What a tab shows when its command goes out. */
export function buildSyntheticTaskPrelude(prompt: WindowsPromptContext, command: string): string {
  return `${prompt.visiblePrompt ? ERASE_LINE : ''}${promptPrefix(prompt)}${toLines(command).join('\r\n')}\r\n`;
}

/** What a tab shows when its command has ended. */
export function buildSyntheticTaskCompletionDisplay(prompt: WindowsPromptContext, output: string): string {
  const lines = toLines(output.replace(/(?<![\r\n])[\r\n]+$/, ''));
  return `${lines.some(Boolean) ? `${lines.join('\r\n')}\r\n` : ''}${promptPrefix(prompt)}`;
}

function promptPrefix({ visiblePrompt, cwd }: WindowsPromptContext): string {
  if (visiblePrompt) return `${visiblePrompt.trimEnd()} `;
  return cwd ? `PS ${toWindowsPath(cwd)}> ` : 'PS> ';
}
