/** Start of all markers of a shell. */
export const OSC_PREFIX = '\x1b]1337;korvash_';
/** Start of the marker that a shell prints before a command runs. */
export const OSC_PREEXEC_PREFIX = `${OSC_PREFIX}preexec`;
/** Start of the completion marker that a shell prints before every prompt. */
export const OSC_PRECMD_PREFIX = `${OSC_PREFIX}precmd`;
/** Start of the marker with which a shell answers a line key. */
export const OSC_LINE_PREFIX = `${OSC_PREFIX}line`;
export const OSC_SUFFIX = '\x07';
/** Printed once, on a line of its own, when a shell's integration is in place. */
export const KORVASH_READY_MARKER = '__KORVASH_READY__';
/** Start of a line that reports the end of a tracked command in plain text. */
export const WINDOWS_TASK_FINISH_PREFIX = '__KORVASH_TASK_FINISH__::';

/** Bash and zsh are of the first one, and do not say so. */
export type ShellLanguage = 'sh' | 'fish' | 'powershell';

/** What a shell says of itself in one marker. */
export interface ShellReport {
  /**
   * It has answered a line key, begins to run a line or is about to prompt. fish also tells where the output of a line ends,
   * and PowerShell when it reads keys, and a part of the directories that belong to its next prompt.
   */
  event: 'line' | 'preexec' | 'end' | 'precmd' | 'edit' | 'path';
  /** The number of the shell that reports; unknown of one that has none. */
  shell?: number;
  /** How many lines it has run, this one included; unknown of a shell that does not count them. */
  lines?: number;
  /** Of what it ran last. */
  exitCode?: number;
  language: ShellLanguage;
  /** Whether it answers line keys now; unknown of one that does not say. */
  hasLineKeys?: boolean;
  /** Whether it answers the one that brings a command, as bash 3 does alone. */
  takesCommands: boolean;
  /** Whether something stands on its line, by its answer to a line key. */
  isBegun: boolean;
  /** Of how many lines its prompt is, as PowerShell tells when it reads keys. */
  promptLines?: number;
  /** Where it prompts, unless it has told that in parts. */
  directory?: string;
}

/**
 * Where the marker ends that begins at `start`, which is where a terminal ends it; -1 before that has arrived. Only what
 * ends in the suffix is whole: a text may leave one open, and the shell's next report must not vouch for what it says.
 */
export function findMarkerEnd(text: string, start: number): number {
  const end = /[\x07\x18\x1a\x1b\x80-\x9f]/g;
  end.lastIndex = start + 1;
  return end.exec(text)?.index ?? -1;
}

/** Reads a marker up to its end; nothing when it is none. */
export function parseShellReport(marker: string): ShellReport | undefined {
  const event = /korvash_(line|preexec|end|precmd|edit|path)\b/.exec(marker)?.[1] as
    | ShellReport['event']
    | undefined;
  const field = (pattern: RegExp) => {
    const value = pattern.exec(marker)?.[1];
    return value === undefined ? undefined : Number(value);
  };
  if (!event) return undefined;
  const keys = field(/;k=([012])/);
  return {
    event,
    shell: field(/;s=(\d+)/),
    lines: field(/;n=(\d+)/),
    exitCode: field(/;ec=(-?\d+)/),
    language: (/;l=(fish|powershell)\b/.exec(marker)?.[1] ?? 'sh') as ShellLanguage,
    hasLineKeys: keys === undefined ? undefined : keys === 1,
    takesCommands: keys !== 0,
    isBegun: field(/;h=([01])/) === 1,
    promptLines: field(/;r=(\d+)/),
    directory: parseDirectories(marker).cwd,
  };
}

/** Directories as a completion marker carries them, decoded but not judged. */
export interface ReportedDirectories {
  cwd?: string;
  homeDir?: string;
}

/** Removes every ready marker. */
export function stripReadyMarker(text: string): string {
  return text.includes(KORVASH_READY_MARKER) ? text.replaceAll(KORVASH_READY_MARKER, '') : text;
}

export function parseDirectories(marker: string): ReportedDirectories {
  return { cwd: decodeField(marker, 'cwd_b64='), homeDir: decodeField(marker, 'home_b64=') };
}

function decodeField(marker: string, name: string): string | undefined {
  const start = marker.indexOf(name);
  if (start < 0) return undefined;
  const encoded = marker.slice(start + name.length).split(';', 1)[0];
  return Buffer.from(encoded ?? '', 'base64').toString('utf8') || undefined;
}

/** A directory that a shell reported, without control characters; nothing unless it is absolute by the given rules. */
export function normalizeReportedDirectory(
  directory: string | undefined,
  isAbsolute: (path: string) => boolean,
): string | undefined {
  const cleaned = directory?.replace(/[\x00-\x1f\x7f]/g, '');
  return cleaned && isAbsolute(cleaned) ? cleaned : undefined;
}
