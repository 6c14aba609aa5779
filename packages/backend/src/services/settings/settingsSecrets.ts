import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { CONNECTION_SECRETS } from '../security/connectionSecrets.ts';
import type { SecretShape } from '../security/SecretMembers.ts';

type SecretWord = 'assword' | 'assphrase' | 'oken' | 'ecret' | 'apiKey' | 'tlsKey' | 'eed' | 'jwt' | 'creds';

/** The members of a record whose names end as those of secrets do, at any depth. */
type SecretsIn<T> = {
  [K in keyof T as KeyOfSecret<K, Content<T[K]>>]-?: Content<T[K]> extends object
    ? SecretsIn<Content<T[K]>>
    : true;
};
type Content<T> = NonNullable<T> extends readonly (infer Entry)[] ? Entry : NonNullable<T>;
type KeyOfSecret<K, V> = V extends string
  ? Extract<K, `${string}${SecretWord}`>
  : V extends object
    ? [keyof SecretsIn<V>] extends [never]
      ? never
      : K
    : never;

const MESH_SECRETS = {
  auth: { token: true, password: true, nkeySeed: true, jwt: true, jwtSeed: true, creds: true, tlsKey: true },
} as const;

/** The compiler asks for each new one, which would be stored in clear otherwise. */
const NAMED_SECRETS = {
  apiKey: true,
  models: { items: { apiKey: true } },
  webIntel: { token: true },
  nats: MESH_SECRETS,
  cindral: MESH_SECRETS,
  ostrand: MESH_SECRETS,
  trelk: { ingestToken: true },
} as const satisfies SecretsIn<Omit<BackendSettings, 'connections' | 'automation'>>;

interface SecretTree {
  readonly [name: string]: true | SecretTree;
}

function toShape(tree: SecretTree): SecretShape {
  const members = Object.entries(tree);
  return {
    secrets: members.flatMap(([name, inner]) => (inner === true ? [name] : [])),
    within: Object.fromEntries(
      members.flatMap(([name, inner]) => (inner === true ? [] : [[name, toShape(inner)]])),
    ),
  };
}

const named = toShape(NAMED_SECRETS);

/** The members of the settings document that no file may show in clear. */
export const SETTINGS_SECRETS: SecretShape = {
  ...named,
  within: {
    ...named.within,
    connections: CONNECTION_SECRETS,
    automation: {
      within: { playbooks: { within: { params: { secrets: ['defaultValue'], flaggedBy: 'secret' } } } },
    },
  },
};
