import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { WINDOWS_PROMPT } from '../shell/prompts.ts';
import type { TabShell } from './TabShell.ts';

/** What begins a shell of the other kind, or may lead to one. */
const BEGINS_POWERSHELL = /\b(?:pwsh|powershell)\b/i;
const BEGINS_BASH = /\b(?:wsl|ssh|(?:ba|da|z|fi)?sh|docker|podman|kubectl)\b/i;

/**
 * Whose rules hold for the next lines: those of bash ("unix") or of PowerShell ("windows"), which Unix machines have as well.
 * Where a shell of the other kind may read them, both do.
 */
export function findLineSystems(
  { state, reader, screen }: TabShell,
  os: RemoteOs | undefined,
  lines: string,
): (RemoteOs | undefined)[] {
  const isPowerShell = state.language === 'powershell' || os === 'windows';
  const own = isPowerShell ? 'windows' : os;
  const other = isPowerShell ? 'unix' : 'windows';
  const begun = isPowerShell ? BEGINS_BASH : BEGINS_POWERSHELL;
  const isBegunNow = lines.trim().includes('\n') && begun.test(lines);
  return isBegunNow || isReadByOther() ? [own, other] : [own];

  function isReadByOther(): boolean {
    if (reader === 'own shell' || reader === 'prompt file') return false;
    if (isPowerShell) return state.hasPrompted;
    return begun.test(screen.signs.runningLine) || WINDOWS_PROMPT.test(screen.lineBeforeCursor);
  }
}
