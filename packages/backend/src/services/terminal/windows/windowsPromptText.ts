import { stripTerminalControlSequences } from '../output/outputText.ts';

/** A whole line that is a Windows prompt, of PowerShell or cmd.exe. */
const WINDOWS_PROMPT_ONLY_PATTERN = /^(?:PS )?[A-Za-z]:\\.*>\s*$/;

/** Where a Windows tab stands: the prompt line at its end, if there is one, and its directory, if known. */
export interface WindowsPromptContext {
  visiblePrompt?: string;
  cwd?: string;
}

function isWindowsPrompt(line: string): boolean {
  return WINDOWS_PROMPT_ONLY_PATTERN.test(line);
}

export function toLines(text: string): string[] {
  return text.split(/\r\n|\r|\n/);
}

export function toWindowsPath(path: string): string {
  return path.replaceAll('/', '\\');
}

/** The first of the given texts that ends in a Windows prompt line, as that line. */
export function findVisibleWindowsPrompt(...texts: string[]): string | undefined {
  return texts
    .map((text) => stripTerminalControlSequences(toLines(text).at(-1) ?? '').trimEnd())
    .find((line) => isWindowsPrompt(line));
}
