import { join, resolve } from 'node:path';
import { findProgram } from '../system/findProgram.ts';

const COMMANDS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
];
const MAC_APPLICATIONS = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PROGRAMS = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
];

/** The browser that draws the windows: the one that TOVREL_BROWSER names, or the first that is installed. */
export function findBrowser({ env, platform } = process): string | undefined {
  const named = env.TOVREL_BROWSER?.trim();
  if (named) return findProgram([/[/\\]/.test(named) ? resolve(named) : named]);
  if (platform === 'darwin') {
    return findProgram(MAC_APPLICATIONS.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`));
  }
  if (platform !== 'win32') return findProgram(COMMANDS);
  const folders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].flatMap(
    (folder) => folder ?? [],
  );
  return findProgram(WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, program))));
}

export function describeMissingBrowser({ TOVREL_BROWSER: named } = process.env): string {
  return named?.trim()
    ? `TOVREL_BROWSER names ${named}, which is no program that can be run.`
    : 'Tovrel draws its window with a Chromium browser: install Chromium, Chrome, Edge or Brave (on Debian: sudo apt-get install chromium), or name one in TOVREL_BROWSER.';
}
