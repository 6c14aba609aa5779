/*
 * Works out from the remote system and its release which console backend the emulator is told of,
 * and compares two such answers by value.
 */
import { parseWindowsBuildNumber } from '@tovrel/shared/terminals/windowsBuildNumber.ts';
import type { IWindowsPty } from '@xterm/xterm';

/** Tells the emulator which kind of Windows console feeds it, since these wrap lines by themselves. */
export type WindowsPtyOptions = Required<IWindowsPty>;

const CONPTY_MIN_WINDOWS_BUILD = 18309;
const UNKNOWN_WINDOWS_BUILD = 0;

export function resolveTerminalWindowsPty(
  remoteOs: string | undefined,
  systemInfo: { release?: string } | undefined,
): WindowsPtyOptions | undefined {
  if (remoteOs !== 'windows') return undefined;
  // A release without a readable build number counts as 0, which is below 18309 and so means
  // winpty.
  const buildNumber = parseWindowsBuildNumber(systemInfo?.release) ?? UNKNOWN_WINDOWS_BUILD;
  return { backend: buildNumber >= CONPTY_MIN_WINDOWS_BUILD ? 'conpty' : 'winpty', buildNumber };
}

export function windowsPtyOptionsEqual(a: IWindowsPty | undefined, b: IWindowsPty | undefined): boolean {
  // Two undefined options are equal, and undefined differs from a resolved one.
  return a?.backend === b?.backend && a?.buildNumber === b?.buildNumber;
}
