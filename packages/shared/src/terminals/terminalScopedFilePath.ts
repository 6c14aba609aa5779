import { percentDecoded } from '../util/percentDecoded.ts';

export interface TerminalScopedFile {
  terminalId: string;
  filePath: string;
}

/** A path on one tab's machine: the tab's id, encoded, and the path as that machine knows it. */
const TERMINAL_SCOPED_FILE_PATH_REGEX = /^@terminal\(([^)]+)\):(.*)$/;

/** Without a tab the path stays as it is, and means the machine that runs the agent. */
export function encodeTerminalScopedFilePath(terminalId: string, filePath: string): string {
  const id = terminalId.trim();
  return id ? `@terminal(${encodeURIComponent(id)}):${filePath}` : filePath;
}

/** Reads `@terminal(ID):PATH`; anything else is a plain path and answers null. */
export function parseTerminalScopedFilePath(rawPath: string | null | undefined): TerminalScopedFile | null {
  const match = TERMINAL_SCOPED_FILE_PATH_REGEX.exec((rawPath ?? '').trim());
  if (!match) return null;
  const terminalId = decodeId(match[1].trim());
  const filePath = match[2].trim();
  return terminalId && filePath ? { terminalId, filePath } : null;
}

function decodeId(encoded: string): string {
  return percentDecoded(encoded) ?? '';
}
