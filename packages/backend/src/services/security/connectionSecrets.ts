import type { SecretShape } from './SecretMembers.ts';

/** The credentials of a connection, of its proxy and of the hops before it. */
export const CONNECTION_SECRETS: SecretShape = {
  secrets: ['password', 'privateKey', 'passphrase'],
  atAnyDepth: true,
};
