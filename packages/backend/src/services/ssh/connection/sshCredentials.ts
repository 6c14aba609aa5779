import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { AuthenticationType, AuthHandlerMiddleware, ConnectConfig } from 'ssh2';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { withoutPkcs8 } from './plainPrivateKey.ts';
import { unlockPrivateKey } from './unlockPrivateKey.ts';

/** What one hop shows the server to be let in. */
export type SshCredentials = Pick<ConnectConfig, 'password' | 'privateKey' | 'passphrase'>;

/** Of this format the library reads only RSA and DSA keys of the version before 2021. */
const PUTTY_KEY = /^PuTTY-User-Key-File-(?!2: ssh-(?:rsa|dss)\b)/;

/** The credentials of the hop's method. Fails when its key cannot be read. */
export async function readCredentials(endpoint: SshEndpointConfig): Promise<SshCredentials> {
  if (authenticationMethod(endpoint) === 'password') return { password: endpoint.password };
  const { privateKeyPath, passphrase } = endpoint;
  const privateKey =
    endpoint.privateKey || (privateKeyPath && (await readFile(resolveHome(privateKeyPath), 'utf8')));
  if (!privateKey) return { privateKey };
  if (PUTTY_KEY.test(privateKey)) {
    // In quotes, a shell would look for a directory named "~".
    const file = privateKeyPath ? resolveHome(privateKeyPath) : 'KEY.ppk';
    const [from, to] = [file, `${file.replace(/\.ppk$/i, '')}.key`].map(quotePosixWord);
    throw new Error(`The key is in PuTTY's format. Convert it: puttygen ${from} -O private-openssh -o ${to}`);
  }
  const readable = withoutPkcs8(privateKey, passphrase);
  if (!passphrase) return { privateKey: readable };
  return { privateKey: await unlockPrivateKey(readable, passphrase), passphrase };
}

/** Names whose login a machine has refused, and by what they had asked to be let in. */
export function describeRefusal(
  endpoint: SshEndpointConfig,
  { password, privateKey }: SshCredentials,
): string {
  const kind = authenticationMethod(endpoint) === 'password' ? 'password' : 'key';
  const user = `"${endpoint.username}"`;
  const login = password || privateKey ? `the ${kind} of ${user}` : `${user} without a ${kind}`;
  return `${endpoint.host} refused ${login}.`;
}

/** People write the place of a key as they would in a shell. */
function resolveHome(path: string): string {
  return /^~[/\\]/.test(path) ? join(homedir(), path.slice(2)) : path;
}

function authenticationMethod(endpoint: SshEndpointConfig): SshEndpointConfig['authMethod'] {
  const { authMethod, privateKey, privateKeyPath } = endpoint;
  if (authMethod === 'password' || authMethod === 'privateKey') return authMethod;
  return privateKey || privateKeyPath ? 'privateKey' : 'password';
}

/** Tells ssh2 that nothing is left to offer; its documentation knows the value, its types do not. */
export const NOTHING_LEFT = false as unknown as AuthenticationType;

/**
 * Offers the one thing that the user has configured, without asking for the server's methods first. Many servers
 * ask for the password in a dialogue only; they get it there.
 */
export function offerCredentials({ password, privateKey }: SshCredentials): AuthHandlerMiddleware {
  const offers: AuthenticationType[] = privateKey ? ['publickey'] : password ? ['password'] : ['none'];
  return (methodsLeft, _partialSuccess, next) => {
    const offer = offers.shift();
    if (offer === 'password') offers.push('keyboard-interactive');
    const isRefusedPassword = offer === 'keyboard-interactive' && methodsLeft?.includes('password');
    next(offer && !isRefusedPassword ? offer : NOTHING_LEFT);
  };
}
