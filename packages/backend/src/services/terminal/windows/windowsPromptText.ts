import { stripTerminalControlSequences } from '../output/outputText.ts';

/** A whole line that is a Windows prompt, of PowerShell or cmd.exe. */
const WINDOWS_PROMPT_ONLY_PATTERN = /^(?:PS )?[A-Za-z]:\\.*>\s*$/;
/** A Windows prompt at the start of a line. */
const WINDOWS_PROMPT_PREFIX_PATTERN = /^(?:PS )?[A-Za-z]:\\.*?>\s*/;

/** Where a Windows tab stands: the prompt line at its end, if there is one, and its directory, if known. */
export interface WindowsPromptContext {
  visiblePrompt?: string;
  cwd?: string;
}

export function isWindowsPrompt(line: string): boolean {
  return WINDOWS_PROMPT_ONLY_PATTERN.test(line);
}

export function stripWindowsPrompt(line: string): string {
  return line.replace(WINDOWS_PROMPT_PREFIX_PATTERN, '');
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

/** Whether the prompt of a directory stands in the given screen rows; without one, whether any prompt does. */
export function isWindowsPromptRendered(rows: readonly string[], cwd: string | undefined): boolean {
  const cleaned = rows.map((row) => stripTerminalControlSequences(row));
  if (cwd === undefined) return cleaned.some((row) => isWindowsPrompt(row.trim()));
  // A long prompt goes on in the next row.
  return cleaned.join('').includes(`PS ${toWindowsPath(cwd)}>`);
}
