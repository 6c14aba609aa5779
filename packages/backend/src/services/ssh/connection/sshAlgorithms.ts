import type { SshAlgorithmsPreset } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { Algorithms } from 'ssh2';

/** For old servers: today's algorithms first, the ones of the past after them. */
export const LEGACY_ALGORITHMS: Algorithms = {
  kex: [
    'curve25519-sha256',
    'curve25519-sha256@libssh.org',
    'ecdh-sha2-nistp256',
    'ecdh-sha2-nistp384',
    'ecdh-sha2-nistp521',
    'diffie-hellman-group14-sha256',
    'diffie-hellman-group18-sha512',
    'diffie-hellman-group17-sha512',
    'diffie-hellman-group16-sha512',
    'diffie-hellman-group15-sha512',
    'diffie-hellman-group14-sha1',
    'diffie-hellman-group-exchange-sha256',
    'diffie-hellman-group-exchange-sha1',
    'diffie-hellman-group1-sha1',
  ],
  serverHostKey: [
    'rsa-sha2-512',
    'rsa-sha2-256',
    'ssh-rsa',
    'ssh-ed25519',
    'ecdsa-sha2-nistp256',
    'ecdsa-sha2-nistp384',
    'ecdsa-sha2-nistp521',
    'ssh-dss',
  ],
  cipher: [
    'aes128-ctr',
    'aes192-ctr',
    'aes256-ctr',
    'aes128-gcm',
    'aes128-gcm@openssh.com',
    'aes256-gcm',
    'aes256-gcm@openssh.com',
    'chacha20-poly1305@openssh.com',
    'aes128-cbc',
    'aes192-cbc',
    'aes256-cbc',
    '3des-cbc',
  ],
  hmac: [
    'hmac-sha2-256',
    'hmac-sha2-512',
    'hmac-sha1',
    'hmac-sha2-256-96',
    'hmac-sha2-512-96',
    'hmac-sha1-96',
    'hmac-sha2-256-etm@openssh.com',
    'hmac-sha2-512-etm@openssh.com',
    'hmac-sha1-etm@openssh.com',
    'hmac-ripemd160',
    'hmac-md5',
    'hmac-md5-96',
  ],
};

/** For network devices, some of which fail on a modern proposal: what they speak comes first. */
export const CISCO_ALGORITHMS: Algorithms = {
  kex: [
    'diffie-hellman-group14-sha1',
    'diffie-hellman-group14-sha256',
    'diffie-hellman-group-exchange-sha256',
    'diffie-hellman-group-exchange-sha1',
    'diffie-hellman-group1-sha1',
    'curve25519-sha256',
    'curve25519-sha256@libssh.org',
    'ecdh-sha2-nistp256',
    'ecdh-sha2-nistp384',
    'ecdh-sha2-nistp521',
  ],
  serverHostKey: ['ssh-rsa', 'rsa-sha2-256', 'rsa-sha2-512', 'ssh-ed25519', 'ssh-dss'],
  cipher: ['aes128-cbc', 'aes192-cbc', 'aes256-cbc', '3des-cbc', 'aes128-ctr', 'aes192-ctr', 'aes256-ctr'],
  hmac: [
    'hmac-sha1',
    'hmac-sha1-96',
    'hmac-sha2-256',
    'hmac-sha2-512',
    'hmac-sha2-256-96',
    'hmac-sha2-512-96',
    'hmac-sha1-etm@openssh.com',
    'hmac-sha2-256-etm@openssh.com',
    'hmac-sha2-512-etm@openssh.com',
    'hmac-ripemd160',
    'hmac-md5',
    'hmac-md5-96',
  ],
};

/** The algorithm lists of a preset; without lists the client negotiates with its own, which Node's crypto carries. */
export function resolveSshAlgorithms(preset: SshAlgorithmsPreset | undefined): Algorithms | undefined {
  if (preset === 'legacy') return LEGACY_ALGORITHMS;
  if (preset === 'cisco') return CISCO_ALGORITHMS;
  return undefined;
}

/** Whether the preset stands for machines that serve one plain shell: no probes, no files, no shell integration. */
export function isRawShellPreset(preset: SshAlgorithmsPreset | undefined): boolean {
  return preset === 'legacy' || preset === 'cisco';
}
