import { randomInt } from 'node:crypto';
import { readFileSync } from 'node:fs';

/** Without its comments: over a slow line each letter counts. */
function readScript(name: string): string {
  return readFileSync(new URL(`hooks/${name}`, import.meta.url), 'utf8').replace(/^ *(?:#.*)?\n/gm, '');
}

const COMMON = readScript('common.sh');

/** What bash and zsh run so that they report each command; `__korvash_register` then puts it to work. */
export const BASH_HOOKS = COMMON + readScript('bash.sh');
export const ZSH_HOOKS = COMMON + readScript('zsh.sh');

/** The same for fish, which puts them to work at once. */
export const FISH_HOOKS = readScript('fish.fish');

/**
 * A number by which a tab knows the reports of its shell from whatever else its output may hold. No shell draws one itself
 * where that can be helped: what old ones have for chance follows from the time at which they started.
 */
export function createShellNumber(): number {
  return randomInt(2 ** 48 - 1);
}

export function tellNumber(shellNumber: number): string {
  return `__korvash_shell=${shellNumber}`;
}

export function tellFishNumber(shellNumber: number): string {
  return `set -g __korvash_shell ${shellNumber}`;
}

/** A trace of it would be shown after "set -x" in a start file, as would the complaints of a shell that binds no keys. */
export const REGISTER_HOOKS = '{ __korvash_register;} 2>/dev/null';

/** What takes the line that has brought the hooks to a running shell out of its history. */
export const BASH_HISTORY = readScript('bashHistory.sh');
export const ZSH_HISTORY = readScript('zshHistory.sh');

/** The same for PowerShell. */
export const POWERSHELL_HOOKS = readScript('powershell.ps1').replace(/^ +/gm, '');
