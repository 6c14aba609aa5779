import { stripTerminalControlSequences } from '../output/outputText.ts';
import { isWindowsPrompt, stripWindowsPrompt, toLines } from './windowsPromptText.ts';
import { type CommandTexts, collapseBlankLines, isWindowsSshNoiseLine } from './windowsTaskOutput.ts';

/**
 * Cleans the output of a command that PowerShell ran inside its prompt function: as the shell captured it, or, when
 * the capture cannot be read, what the terminal received meanwhile.
 */
export function normalizeSyntheticWindowsTaskOutput(
  output: string,
  task: CommandTexts,
  { source }: { source: 'captured' | 'raw' },
): string {
  if (source === 'captured') {
    return toLines(output)
      .map((line) => stripTerminalControlSequences(line).replace(/(?<![ \t])[ \t]+$/, ''))
      .join('\n')
      .replace(/^\n+|(?<!\n)\n+$/g, '');
  }
  const lines: string[] = [];
  for (const line of toLines(breakAtRepaintedLines(output))) {
    const shown = stripTerminalControlSequences(line).trimEnd();
    if (!shown) lines.push('');
    if (!shown || isWindowsPrompt(shown.trim())) continue;
    const text = stripSyntheticCommandEchoPrefix(stripWindowsPrompt(shown), task);
    if (
      text.trim() &&
      !isWindowsSyntheticProgressLine(text, task) &&
      !isWindowsSshNoiseLine(text.trim(), task)
    ) {
      lines.push(text);
    }
  }
  return collapseBlankLines(lines).join('\n');
}

/** The terminal moves its cursor to the first column in place of a line break. */
function breakAtRepaintedLines(output: string): string {
  return output.replace(/\x1b\[\d*;(\d*)H/g, (_sequence, column: string) => (column === '1' ? '\n' : ''));
}

function stripSyntheticCommandEchoPrefix(line: string, { command, wireCommand }: CommandTexts): string {
  const text = line.trimStart();
  const echoed = [command, wireCommand].find((typed) => typed && text.startsWith(typed));
  return echoed === undefined ? line : text.slice(echoed.length);
}

/** Whether a line belongs to the progress display of the command and not to its output. */
function isWindowsSyntheticProgressLine(line: string, { command }: CommandTexts): boolean {
  const text = line.trim();
  if (/^PS[>:]?$/i.test(text) || /正在加载|loading\s/i.test(text)) return true;
  const head = command.split(/[|\s]+/).find(Boolean);
  if (head && text.startsWith(head) && text.length <= head.length + 24) return true;
  return text.length >= 12 && command.includes(text);
}
