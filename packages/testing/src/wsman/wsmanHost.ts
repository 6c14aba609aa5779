import { win32 } from 'node:path';

/** What a running command has to say, and how it learns that its shell is gone. */
export interface ConsoleIo {
  stdout(text: string | Uint8Array): void;
  stderr(text: string): void;
  readonly ended: AbortSignal;
}

/** A program of the host; answers its exit code. */
export type ConsoleProgram = (io: ConsoleIo) => number | Promise<number>;

/** The part of a Windows machine that commands can see. */
export interface WindowsMachine {
  name: string;
  home: string;
  directories: readonly string[];
  environment: Readonly<Record<string, string>>;
  /** By the whole command with its arguments. */
  programs: Readonly<Record<string, ConsoleProgram>>;
  /** Every command that has run, in order; directory changes are not among them. */
  ran: string[];
}

/** Goes where a path leads, or answers nothing when there is no such directory. */
export function findDirectory(machine: WindowsMachine, from: string, path: string): string | undefined {
  const target = win32.resolve(from, path).toLowerCase();
  return [machine.home, ...machine.directories].find((directory) => directory.toLowerCase() === target);
}

/** Ends the whole line when the command before it fails. */
const OR_EXIT = ' || exit 1';

/** Runs a command line as cmd.exe does, which starts anew for each in the home directory. */
export async function runCommandLine(machine: WindowsMachine, line: string, io: ConsoleIo): Promise<number> {
  const expanded = line.replaceAll(/%(\w+)%/g, (whole, name: string) => machine.environment[name] ?? whole);
  let directory = machine.home;
  let exitCode = 0;
  for (const part of splitCommands(expanded)) {
    const command = part.replace(OR_EXIT, '');
    if (command.startsWith('exit ')) return Number(command.slice('exit '.length));
    const change = /^cd(?:\s+\/d)?(?:\s+|(?=[.\\]))"?([^"]*)"?$/i.exec(command);
    if (change) {
      const next = findDirectory(machine, directory, change[1]!);
      if (!next) io.stderr('The system cannot find the path specified.\r\n');
      directory = next ?? directory;
      exitCode = next ? 0 : 1;
      if (!next && part.endsWith(OR_EXIT)) return exitCode;
    } else if (command === 'cd') {
      io.stdout(`${directory}\r\n`);
      exitCode = 0;
    } else if (command.startsWith('call echo ')) {
      io.stdout(`${command.slice('call echo '.length).replace('%^errorlevel%', `${exitCode}`)}\r\n`);
    } else {
      exitCode = await runProgram(machine, command, io);
    }
  }
  return exitCode;
}

function splitCommands(line: string): string[] {
  const commands = line.match(/(?:"[^"]*"|[^&"])+/g) ?? [];
  return commands.map((command) => command.trim()).filter(Boolean);
}

async function runProgram(machine: WindowsMachine, command: string, io: ConsoleIo): Promise<number> {
  machine.ran.push(command);
  const program = machine.programs[command];
  if (program) return program(io);
  if (command === 'powershell -NoProfile -Command "$env:COMPUTERNAME"') {
    io.stdout(`${machine.name}\r\n`);
    return 0;
  }
  io.stderr(`'${command}' is not recognized as an internal or external command.\r\n`);
  return 9009;
}
