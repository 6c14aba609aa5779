import { execFile } from 'node:child_process';

const PREFERRED = 'en_US.UTF-8';
const FALLBACK = 'C.UTF-8';

let detected: Promise<string> | undefined;

/**
 * The locale under which child programs read and write UTF-8. Small Linux installations lack the usual one; under
 * a missing locale shells warn at every start and mangle typed letters outside ASCII.
 */
export function utf8Locale(): Promise<string> {
  detected ??= process.platform === 'linux' ? detect() : Promise.resolve(PREFERRED);
  return detected;
}

function detect(): Promise<string> {
  return new Promise((resolve) => {
    execFile('locale', ['-a'], { timeout: 5000 }, (error, stdout) => {
      // Where nothing lists the locales, as in a small container, hardly one was added to those that come with the system.
      resolve(error ? FALLBACK : chooseLocale(stdout.split('\n')));
    });
  });
}

/** Whether programs can use every locale that the environment names; with one missing, they use none of them. */
export function areLocalesInstalled(env: NodeJS.ProcessEnv): Promise<boolean> {
  return new Promise((resolve) => {
    execFile('locale', { env }, (error, _stdout, complaints) => resolve(!error && complaints === ''));
  });
}

/** Chooses among the names that `locale -a` lists. */
export function chooseLocale(installed: readonly string[]): string {
  const known = new Set(installed.map(plainName));
  return !known.has(plainName(PREFERRED)) && known.has(plainName(FALLBACK)) ? FALLBACK : PREFERRED;
}

function plainName(locale: string): string {
  return locale.trim().toLowerCase().replaceAll('-', '');
}
