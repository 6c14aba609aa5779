import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type ssh2 from 'ssh2';

let loaded: typeof ssh2 | undefined;

/** The SSH client library, loaded when the first SSH tab opens; the other tabs work without it. */
export async function loadSshClient(): Promise<typeof ssh2> {
  try {
    loaded ??= (await import('ssh2')).default;
    return loaded;
  } catch (error) {
    throw new Error(
      'ssh2 is not available in this build (SSH terminals are unavailable; WinRM/serial/local terminals still ' +
        `work): ${messageOf(error)}`,
    );
  }
}
