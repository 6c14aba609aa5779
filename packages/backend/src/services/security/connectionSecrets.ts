import type { SecretShape } from './SecretMembers.ts';

/** The members in which connections, and the tools that save them, carry credentials. */
export const CREDENTIAL_FIELDS: readonly string[] = ['password', 'privateKey', 'passphrase'];

/** The credentials of a connection, of its proxy and of the hops before it. */
export const CONNECTION_SECRETS: SecretShape = {
  secrets: CREDENTIAL_FIELDS,
  atAnyDepth: true,
};
