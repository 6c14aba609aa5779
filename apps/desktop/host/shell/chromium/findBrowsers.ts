import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { findProgram } from '@tovrel/backend/util/processes/findProgram.ts';

/** The names of each browser, those first under which it is itself: Ubuntu's "chromium-browser" hides a snap. */
const COMMANDS = [
  ['chromium', '/snap/bin/chromium', 'chromium-browser', ...flatpak('org.chromium.Chromium')],
  ['google-chrome', 'google-chrome-stable', ...flatpak('com.google.Chrome')],
  ['microsoft-edge', 'microsoft-edge-stable', ...flatpak('com.microsoft.Edge')],
  ['brave-browser', 'brave', '/snap/bin/brave', ...flatpak('com.brave.Browser')],
];
const MAC_APPLICATIONS = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PROGRAMS = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
];

function flatpak(id: string): string[] {
  return [join(homedir(), '.local/share'), '/var/lib'].map((folder) =>
    join(folder, 'flatpak/exports/bin', id),
  );
}

/** The browsers that can draw the windows, best first: the one that TOVREL_BROWSER names, or all that are installed. */
export function findBrowsers({ env, platform } = process): string[] {
  const named = env.TOVREL_BROWSER?.trim();
  const namesOfEach = named ? [[/[/\\]/.test(named) ? resolve(named) : named]] : listInstalled(env, platform);
  return namesOfEach.flatMap((names) => findProgram(names) ?? []);
}

function listInstalled(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[][] {
  if (platform === 'darwin')
    return MAC_APPLICATIONS.map((name) =>
      ['/', homedir()].map((folder) => join(folder, `Applications/${name}.app/Contents/MacOS/${name}`)),
    );
  if (platform !== 'win32') return COMMANDS;
  const folders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].flatMap(
    (folder) => folder ?? [],
  );
  return WINDOWS_PROGRAMS.map((program) => folders.map((folder) => join(folder, program)));
}

/** Where a browser keeps what it stores for the windows of one user-data directory. */
export function profileDirOf(program: string, userDataDir: string): string {
  const confines = confinesOf(program);
  if (!confines) return join(userDataDir, 'browser');
  const id = createHash('sha256').update(userDataDir).digest('hex').slice(0, 8);
  return join(confines, `Tovrel-${id}`);
}

/** A snap may not write into hidden folders, and what a Flatpak writes outside its own is lost at its end. */
function confinesOf(program: string): string | undefined {
  if (program.startsWith('/snap/')) return join(homedir(), 'snap', basename(program), 'common');
  if (program.includes('/flatpak/exports/')) return join(homedir(), '.var/app', basename(program), 'data');
  return undefined;
}
