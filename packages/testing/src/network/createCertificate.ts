/*
 * Lets openssl print a fresh private key and its certificate together, so that the one PEM text
 * can serve as both `key` and `cert`.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/** A self-signed certificate for one IP address. */
export async function createCertificate(address: string): Promise<{ key: string; cert: string }> {
  const command =
    'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout - -days 2 ' +
    `-subj /CN=${address} -addext subjectAltName=IP:${address}`;
  const { stdout } = await promisify(execFile)('openssl', command.split(' '));
  return { key: stdout, cert: stdout };
}
