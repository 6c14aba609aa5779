export type Platform = 'darwin' | 'windows' | 'linux';

/** The system that the window runs on: what the host says, or without a host what the browser says. */
export function currentPlatform(): Platform {
  const name = (globalThis.korvash?.system.platform || navigator.userAgent).toLowerCase();
  if (/mac|darwin/.test(name)) return 'darwin';
  return /win32|windows/.test(name) ? 'windows' : 'linux';
}

export function isMacPlatform(): boolean {
  return currentPlatform() === 'darwin';
}
