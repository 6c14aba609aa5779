import { CREDENTIAL_FIELDS } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { SecretShape } from './SecretMembers.ts';

/** The credentials of a connection, of its proxy and of the hops before it. */
export const CONNECTION_SECRETS: SecretShape = {
  secrets: CREDENTIAL_FIELDS,
  atAnyDepth: true,
};
