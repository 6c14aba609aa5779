import type { MonitorPlatform } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { TerminalRecord, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import type { MonitoredTerminals } from './MonitoredTerminals.ts';
import type { MonitorSession } from './MonitorSession.ts';

/** Without redirections, which tcsh reads otherwise: it would write a file. */
const DETECTION_COMMAND = 'uname -s ; sw_vers -productName ; cmd.exe /c ver';
const DETECTION_TIMEOUT_MS = 4000;

/** In this order, because Windows machines may offer Linux tools too. */
const PLATFORM_WORDS: readonly (readonly [MonitorPlatform, readonly string[]])[] = [
  ['windows', ['win32', 'windows', 'mingw', 'msys']],
  ['darwin', ['darwin', 'mac', 'osx']],
  [
    'linux',
    [
      'linux',
      'ubuntu',
      'debian',
      'fedora',
      'centos',
      'red hat',
      'rhel',
      'rocky',
      'alma',
      'arch',
      'suse',
      'alpine',
    ],
  ],
];

/** Reads a platform out of any text that names one. */
function normalizePlatform(text: string): MonitorPlatform {
  const name = text.toLowerCase();
  const match = PLATFORM_WORDS.find(([, words]) => words.some((word) => name.includes(word)));
  return match ? match[0] : 'unknown';
}

export function reportedPlatform({ platform, os }: TerminalSystemInfo): MonitorPlatform {
  return normalizePlatform(platform || os);
}

/** The platform behind a tab. Its machine is asked until it has answered, and a device may log each question. */
export async function resolveTargetPlatform(
  terminals: MonitoredTerminals,
  terminal: TerminalRecord,
  session: MonitorSession | undefined,
): Promise<MonitorPlatform> {
  const known = knownPlatform(terminal) ?? session?.targetPlatform;
  if (known) return known;
  const platform = await detectPlatform(terminals, terminal.id);
  if (session) session.targetPlatform = platform;
  return platform ?? 'unknown';
}

function knownPlatform({ type, systemInfo, remoteOs }: TerminalRecord): MonitorPlatform | undefined {
  if (type === 'local') return normalizePlatform(process.platform);
  const reported = systemInfo ? reportedPlatform(systemInfo) : 'unknown';
  if (reported !== 'unknown') return reported;
  return remoteOs === 'windows' ? 'windows' : undefined;
}

async function detectPlatform(
  terminals: MonitoredTerminals,
  terminalId: string,
): Promise<MonitorPlatform | undefined> {
  const output = await terminals.execOnTerminal(terminalId, DETECTION_COMMAND, DETECTION_TIMEOUT_MS);
  return output ? normalizePlatform(`${output.stdout}\n${output.stderr}`) : undefined;
}
