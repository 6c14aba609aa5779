/*
 * Turns the loosely typed settings blocks of several integrations into their typed forms. Each
 * normalizer reads a block as a record, picks the members it knows by name and passes them through
 * a rule for their type. `present` then leaves out what came to undefined, so a bad value
 * disappears instead of failing. The message-server blocks share the helpers at the end.
 */
import {
  type CindralSettings,
  type MeshAuthSettings,
  type NatsAuthSettings,
  type NatsSettings,
  type OstrandSettings,
  type PellamarSettings,
  TRELK_SEVERITIES,
  type TrelkSettings,
  type WebIntelSettings,
  type ZavioSettings,
} from '@tovrel/shared/settings/settings.ts';
import { asFiniteNumber, optionalText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';
import { oneOf, rawText, textList } from './fieldRules.ts';

/**
 * `satisfies` rejects a name that the type lacks, but does not notice one missing here. A member
 * left out of this list is dropped from the settings when they are normalised.
 */
const NATS_AUTH_MEMBERS = [
  'token',
  'username',
  'password',
  'nkeySeed',
  'jwt',
  'jwtSeed',
  'creds',
  'tlsCert',
  'tlsKey',
  'tlsCa',
] as const satisfies (keyof NatsAuthSettings)[];

const MESH_AUTH_MEMBERS = [
  ...NATS_AUTH_MEMBERS,
  'tokenSecretRef',
  'passwordSecretRef',
] as const satisfies (keyof MeshAuthSettings)[];

/**
 * Only a literal `false` switches the block off: a missing value, null or the text "false" leaves
 * it on.
 */
export function normalizePellamarSettings(raw: unknown): PellamarSettings {
  const block = asRecord(raw);
  return present({
    serverUrl: optionalText(block.serverUrl),
    authSecretRef: optionalText(block.authSecretRef),
    enabled: block.enabled !== false,
  });
}

/**
 * `warmupOnInit` works the other way round from its neighbours: it is off unless the value is
 * exactly `true`.
 */
export function normalizeWebIntelSettings(raw: unknown): WebIntelSettings {
  const block = asRecord(raw);
  return present({
    restUrl: optionalText(block.restUrl),
    token: optionalText(block.token),
    enabled: block.enabled !== false,
    autoStart: block.autoStart !== false,
    warmupOnInit: block.warmupOnInit === true,
  });
}

export function normalizeNatsSettings(raw: unknown): NatsSettings {
  const block = asRecord(raw);
  return present({
    enabled: block.enabled !== false,
    ...serverMembers(block),
    queue: optionalText(block.queue),
    maxReconnectAttempts: asFiniteNumber(block.maxReconnectAttempts),
    reconnectTimeWait: asFiniteNumber(block.reconnectTimeWait),
    timeout: asFiniteNumber(block.timeout),
    auth: authMembers(block.auth, NATS_AUTH_MEMBERS, rawText),
  });
}

export function normalizeCindralSettings(raw: unknown): CindralSettings {
  return present(meshMembers(asRecord(raw), rawText));
}

export function normalizeOstrandSettings(raw: unknown): OstrandSettings {
  const block = asRecord(raw);
  // Zero, negative numbers and numbers written as text are dropped, so 0 never stands for "no
  // timeout" here.
  const { dispatchTimeout } = block;
  return present({
    ...meshMembers(block, optionalText),
    name: optionalText(block.name),
    identityPath: optionalText(block.identityPath),
    capabilities: textList(block.capabilities),
    dispatchTimeout:
      typeof dispatchTimeout === 'number' && dispatchTimeout > 0
        ? asFiniteNumber(dispatchTimeout)
        : undefined,
  });
}

export function normalizeTrelkSettings(raw: unknown): TrelkSettings {
  const block = asRecord(raw);
  // Lower case comes before the comparison with the known severities, so the spelling in capitals
  // does not matter.
  const severity = typeof block.minSeverity === 'string' ? block.minSeverity.toLowerCase() : undefined;
  return present({
    enabled: block.enabled !== false,
    binaryPath: optionalText(block.binaryPath),
    recordsPath: optionalText(block.recordsPath),
    ingestToken: optionalText(block.ingestToken),
    minSeverity: oneOf(TRELK_SEVERITIES, severity),
  });
}

/** An API key in the block is dropped: the tool itself keeps it. */
export function normalizeZavioSettings(raw: unknown): ZavioSettings {
  const block = asRecord(raw);
  return present({
    enabled: block.enabled !== false,
    binaryPath: optionalText(block.binaryPath),
    keyLabel: optionalText(block.keyLabel),
  });
}

/**
 * Undefined means that the member is to be left out.
 */
type TextRule = (value: unknown) => string | undefined;

/**
 * The caller chooses the rule for the auth texts: the Cindral block uses `rawText`, the Ostrand
 * block `optionalText`. The rest is the same for both.
 */
function meshMembers(block: PlainObject, authText: TextRule) {
  return {
    enabled: block.enabled !== false,
    autoServe: block.autoServe !== false,
    ...serverMembers(block),
    agentId: optionalText(block.agentId),
    auth: authMembers(block.auth, MESH_AUTH_MEMBERS, authText),
  };
}

function serverMembers(block: PlainObject) {
  return {
    url: optionalText(block.url),
    servers: textList(block.servers),
    prefix: optionalText(block.prefix),
  };
}

function authMembers<K extends string>(
  raw: unknown,
  names: readonly K[],
  text: TextRule,
): Partial<Record<K, string>> | undefined {
  // Goes through the known names, not the record's own keys, so unknown members never get into the
  // result.
  const record = asRecord(raw);
  const kept = names
    .map((name) => [name, text(record[name])] as const)
    .filter(([, value]) => value !== undefined);
  // Undefined instead of an empty object lets `present` drop `auth` altogether. The cast restores
  // the key names, which `Object.fromEntries` loses.
  return kept.length > 0 ? (Object.fromEntries(kept) as Partial<Record<K, string>>) : undefined;
}
