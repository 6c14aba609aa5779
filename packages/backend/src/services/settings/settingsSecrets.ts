import { CONNECTION_SECRETS } from '../security/connectionSecrets.ts';
import type { SecretShape } from '../security/SecretMembers.ts';

const MESH_SECRETS: SecretShape = {
  within: {
    auth: { secrets: ['token', 'password', 'nkeySeed', 'jwt', 'jwtSeed', 'creds', 'tlsKey'] },
  },
};

/** The members of the settings document that no file may show in clear. */
export const SETTINGS_SECRETS: SecretShape = {
  secrets: ['apiKey'],
  within: {
    models: { within: { items: { secrets: ['apiKey'] } } },
    connections: CONNECTION_SECRETS,
    automation: {
      within: { playbooks: { within: { params: { secrets: ['defaultValue'], flaggedBy: 'secret' } } } },
    },
    webIntel: { secrets: ['token'] },
    nats: MESH_SECRETS,
    cindral: MESH_SECRETS,
    ostrand: MESH_SECRETS,
    trelk: { secrets: ['ingestToken'] },
  },
};
