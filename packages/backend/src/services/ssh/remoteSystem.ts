import type { RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import type { Client } from 'ssh2';
import { SYSTEM_INFO_COMMAND } from './shell/windowsScripts.ts';
import { execCollect } from './sshExec.ts';

const UNIX_QUERY_LIMIT_MS = 8000;
const WINDOWS_QUERY_LIMIT_MS = 10_000;
/** A busy machine whose default shell is PowerShell starts that first, and taken for Unix it would get no tab. */
const WINDOWS_START_LIMIT_MS = 20_000;

const OS_RELEASE_COMMAND = 'cat /etc/os-release 2>/dev/null || cat /usr/lib/os-release 2>/dev/null';

/** Of which kind a machine is by its answers; one that says neither counts as Unix. */
export async function detectRemoteOs(client: Client): Promise<RemoteOs> {
  if (/linux|darwin/i.test(await answerTo(client, 'uname -s'))) return 'unix';
  const version = await answerTo(client, 'cmd.exe /c ver', WINDOWS_START_LIMIT_MS);
  return /windows/i.test(version) ? 'windows' : 'unix';
}

async function answerTo(client: Client, command: string, limitMs?: number): Promise<string> {
  try {
    const { stdout, stderr } = await execCollect(client, command, limitMs);
    return stdout || stderr;
  } catch {
    return '';
  }
}

export function querySystemInfo(client: Client, remoteOs: RemoteOs): Promise<TerminalSystemInfo> {
  return remoteOs === 'windows' ? queryWindows(client) : queryUnix(client);
}

async function queryWindows(client: Client): Promise<TerminalSystemInfo> {
  const { stdout } = await execCollect(client, SYSTEM_INFO_COMMAND, WINDOWS_QUERY_LIMIT_MS);
  return describeWindows(JSON.parse(stdout || '{}'));
}

/** What a query on Windows has answered, as system information. */
export function describeWindows(answer: {
  Version?: string;
  CSName?: string;
  Arch?: string;
}): TerminalSystemInfo {
  return {
    os: 'Windows',
    platform: 'win32',
    release: answer.Version?.trim() ?? '',
    arch: answer.Arch?.trim() ?? '',
    hostname: answer.CSName?.trim() ?? '',
    isRemote: true,
    shell: 'powershell.exe',
  };
}

async function queryUnix(client: Client): Promise<TerminalSystemInfo> {
  const [uname, osRelease, hostname] = await Promise.all(
    ['uname -a', OS_RELEASE_COMMAND, 'hostname'].map(
      async (command) => (await execCollect(client, command, UNIX_QUERY_LIMIT_MS)).stdout,
    ),
  );
  return describeUnix(uname ?? '', osRelease ?? '', hostname ?? '');
}

/** The answers of `uname -a`, os-release and `hostname`, as system information. */
export function describeUnix(uname: string, osRelease: string, hostname: string): TerminalSystemInfo {
  const words = lastLine(uname).split(' ');
  const kernel = (words[0] ?? '').toLowerCase();
  const id = /^ID=(.*)$/m.exec(osRelease)?.[1]?.replaceAll('"', '').trim();
  return {
    os: id || kernel || 'unix',
    platform: ['darwin', 'linux'].find((name) => kernel.includes(name)) ?? 'unix',
    release: words[2] ?? '',
    // Linux ends the line with the name of the system, macOS with the architecture.
    arch: words.at(kernel.includes('darwin') ? -1 : -2) ?? '',
    hostname: lastLine(hostname) || words[1] || '',
    isRemote: true,
    shell: '/bin/sh',
  };
}

/** What the user's start files print stands before the answer. */
function lastLine(answer: string): string {
  return answer.trim().split('\n').at(-1)!.trim();
}
