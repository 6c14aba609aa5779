import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { findProgram } from '@tovrel/backend/util/processes/findProgram.ts';
import { quotePowerShellString } from '@tovrel/backend/util/text/quotePowerShellString.ts';
import type { SaveDialogOptions } from '../DesktopShell.ts';

/** What zenity, kdialog and osascript end with when the user cancels. */
const CANCELLED = 1;

/** The system's own question for a file name, as a program with its arguments; undefined where there is none. */
export function findSaveDialog(
  { title, defaultName, filters }: SaveDialogOptions,
  folder: string,
): [string, ...string[]] | undefined {
  const path = join(folder, defaultName);
  const kinds = filters.map(({ name, extensions }) => ({
    name,
    patterns: extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)),
  }));
  if (process.platform === 'darwin') {
    const choose =
      'POSIX path of (choose file name with prompt (item 1 of argv) default name (item 2 of argv))';
    return ['osascript', '-e', 'on run argv', '-e', choose, '-e', 'end run', title, defaultName];
  }
  if (process.platform === 'win32') {
    const filter = kinds.map(({ name, patterns }) => `${name}|${patterns.join(';')}`).join('|');
    const fields = Object.entries({
      Title: title,
      FileName: defaultName,
      InitialDirectory: folder,
      Filter: filter,
    });
    const script = [
      '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
      'Add-Type -AssemblyName System.Windows.Forms',
      '$dialog = New-Object System.Windows.Forms.SaveFileDialog',
      ...fields.map(([field, value]) => `$dialog.${field} = ${quotePowerShellString(value)}`),
      // By itself it would open behind the window, which belongs to another program.
      '$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }',
      "if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileName }",
    ];
    return ['powershell.exe', '-NoProfile', '-STA', '-Command', script.join('; ')];
  }
  if (findProgram(['zenity'])) {
    const offered = kinds.map(({ name, patterns }) => `--file-filter=${name} | ${patterns.join(' ')}`);
    return [
      'zenity',
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${path}`,
      ...offered,
    ];
  }
  if (findProgram(['kdialog'])) {
    const offered = kinds.map(({ name, patterns }) => `${name} (${patterns.join(' ')})`).join('\n');
    return ['kdialog', '--title', title, '--getsavefilename', path, offered];
  }
  return undefined;
}

/** Answers the chosen path, or null when the user cancels. */
export function runSaveDialog([program, ...args]: [string, ...string[]]): Promise<string | null> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { env: childEnvironment(), windowsHide: true }, (error, stdout) => {
      if (error && error.code !== CANCELLED) reject(error);
      else resolve(stdout.replace(/\r?\n$/, '') || null);
    });
  });
}
