import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { quotePowerShellString } from '../../util/text/quotePowerShellString.ts';

const CONTROL_CHARACTER = /[\x00-\x1f\x7f]/;

/**
 * The text typed into a tab for a list of dropped paths: each one literal word of the tab's shell, with a blank
 * after the last, so that the user can type on. A path with a control character is left out.
 */
export function escapeShellPathList(paths: readonly string[], remoteOs?: RemoteOs): string {
  const asWord = remoteOs === 'windows' ? quotePowerShellString : escapeUnixPath;
  return paths
    .filter((path) => path !== '' && !CONTROL_CHARACTER.test(path))
    .map((path) => `${asWord(path)} `)
    .join('');
}

function escapeUnixPath(path: string): string {
  return path.replace(/[^A-Za-z0-9\-_./,:@%+=]/gu, '\\$&');
}
