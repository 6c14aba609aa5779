import type { BackendSettings, SavedConnections } from '@tovrel/shared/settings/settings.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { type SecretForms, SecretMembers } from '../../security/SecretMembers.ts';
import { SETTINGS_SECRETS } from '../../settings/settingsSecrets.ts';

/** What network clients see in place of a credential. Sent back, it means the credential that is stored. */
export const SECRET_MASK = '(hidden)';

/** Reads every credential as the mask, and writes a mask that stands for nothing as no credential. */
const MASK: SecretForms = {
  reveal: () => SECRET_MASK,
  protect: (text) => (text === SECRET_MASK ? '' : text),
};

const createMaskedMembers = () => new SecretMembers(MASK, SETTINGS_SECRETS);

/** The document as network clients may see it. */
export function maskSettingsSecrets<T>(settings: T): T {
  return createMaskedMembers().reveal(settings);
}

/** The same for one playbook, whatever a client calls by that name. */
export function maskPlaybookSecrets(playbook: unknown): unknown {
  return maskSettingsSecrets({ automation: { playbooks: [playbook] } }).automation.playbooks[0];
}

/** A client's document with the stored credentials where it brings their masks back. */
export function restoreSettingsSecrets<T>(document: T, stored: BackendSettings): T {
  const members = createMaskedMembers();
  members.reveal(stored);
  return members.protect(document);
}

/** The same for the text of a document; a text that is none is left to whoever judges it. */
export function restoreSettingsText(text: string, stored: BackendSettings): string {
  if (!text.includes(SECRET_MASK)) return text;
  try {
    return JSON.stringify(restoreSettingsSecrets<unknown>(JSON.parse(text), stored), null, 2);
  } catch {
    return text;
  }
}

/** The same for one entry of the document's models; a stored key goes to its stored address and to no other. */
export function restoreModelSecret(model: unknown, stored: BackendSettings): unknown {
  const { baseUrl = '' } = asRecord(model);
  const items = stored.models.items.filter((item) => (item.baseUrl ?? '') === baseUrl);
  const known = { ...stored, models: { ...stored.models, items } };
  return restoreSettingsSecrets({ models: { items: [model] } }, known).models.items[0];
}

/**
 * A client opens a saved connection by sending a copy of it, whose credentials are masked. They are filled in from
 * the saved connection, proxy or hop with the same address and user, and from no other.
 */
export function restoreConnectionSecrets(config: PlainObject, saved: SavedConnections): PlainObject {
  if (!JSON.stringify(config).includes(SECRET_MASK)) return config;
  const endpoints = collectEndpoints(saved);
  const restore = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(restore);
    if (!isPlainObject(value)) return value;
    const known = endpoints.filter((endpoint) => isSameEndpoint(endpoint, value));
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [
        name,
        member === SECRET_MASK ? (known.find((endpoint) => endpoint[name])?.[name] ?? '') : restore(member),
      ]),
    );
  };
  return restore(config) as PlainObject;
}

function collectEndpoints(value: unknown): PlainObject[] {
  if (typeof value !== 'object' || value === null) return [];
  const inner = Object.values(value).flatMap(collectEndpoints);
  return isPlainObject(value) && 'host' in value ? [value, ...inner] : inner;
}

function isSameEndpoint(a: PlainObject, b: PlainObject): boolean {
  return a.host === b.host && a.port === b.port && a.username === b.username;
}
