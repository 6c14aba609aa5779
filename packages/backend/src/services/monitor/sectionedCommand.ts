import type { SampleRequest } from './MonitorSample.ts';

const SECTION_MARKER = '__KORVASH_MONITOR_SECTION__::';
const UNIX_MONITOR_LOCALE_EXPORT = "LC_ALL='en_US.UTF-8'; LANG='en_US.UTF-8'; export LC_ALL LANG";
const SNAPSHOT_COMMAND_TIMEOUT_MS = 10_000;
/** By its whole path: a folder in which it would be looked for may lie on a server that is away. */
const SHELL = '/bin/sh';

/** A script that runs every section's command, each announced by a line of its own. */
function buildSectionedCommand(sections: Readonly<Record<string, string>>): string {
  return Object.entries(sections)
    .flatMap(([name, command]) => [
      `printf '%s\\n' '${SECTION_MARKER}${name}'`,
      `{ ${UNIX_MONITOR_LOCALE_EXPORT}; ${command}; } 2>/dev/null`,
      "printf '\\n'",
    ])
    .join('; ');
}

/** Runs such a script; answers what each section has printed, or nothing when the machine cannot be asked. */
export async function readSections<Name extends string>(
  { terminals, terminalId }: SampleRequest,
  sections: Readonly<Record<Name, string>>,
): Promise<((name: Name) => string) | undefined> {
  // An account's own shell may be fish or tcsh, which cannot read the script. None of its commands may read on in it.
  const stdin = `{ ${buildSectionedCommand(sections)}; } </dev/null\n`;
  const output = await terminals.execOnTerminal(terminalId, SHELL, SNAPSHOT_COMMAND_TIMEOUT_MS, { stdin });
  if (!output) return undefined;
  const texts = parseSectionedOutput(output.stdout);
  return (name) => texts.get(name) ?? '';
}

function parseSectionedOutput(output: string): Map<string, string> {
  const texts = new Map<string, string>();
  let name: string | undefined;
  let lines: string[] = [];
  const close = () => {
    if (name !== undefined) texts.set(name, lines.join('\n').trim());
  };
  for (const line of output.split(/\r?\n/)) {
    if (line.startsWith(SECTION_MARKER)) {
      close();
      name = line.slice(SECTION_MARKER.length).trim();
      lines = [];
    } else {
      lines.push(line);
    }
  }
  close();
  return texts;
}
