import type { SavedSshConnection } from '../settings/settings.ts';
import { percentDecoded } from '../util/percentDecoded.ts';

/** The values of each saved session by its name, in the order of the export. */
export type PuttySessions = Map<string, Map<string, string | number>>;

const SESSION_HEADER = /^\[.*\\Software\\SimonTatham\\PuTTY\\Sessions\\(.+)\]$/i;
const VALUE_LINE = /^"([^"]+)"=(?:"([^"]*)"|dword:([0-9a-fA-F]+))$/;

/** The system's code page, which no export names: most often it is the western one. */
const CODE_PAGE = new TextDecoder('windows-1252');

/**
 * The text of an export file. The registry editor writes UTF-16 with a byte-order mark, and its older format in the
 * system's code page.
 */
export function decodeRegistryExport(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return CODE_PAGE.decode(bytes);
  }
}

/** The SSH connections that a registry export of PuTTY describes. */
export function importPuttyReg(content: string, options?: { idPrefix?: string }): SavedSshConnection[] {
  return puttySessionsToEntries(parsePuttyReg(content), options);
}

/** Reads the session keys of an export; it skips every line that it does not understand. */
export function parsePuttyReg(content: string): PuttySessions {
  const sessions: PuttySessions = new Map();
  let values: Map<string, string | number> | undefined;
  for (const line of content.split(/\r?\n/)) {
    if (line.startsWith('[')) {
      values = undefined;
      const key = SESSION_HEADER.exec(line)?.[1];
      if (key === undefined) continue;
      values = new Map();
      sessions.set(decodeSessionName(key), values);
      continue;
    }
    const [, name, text, digits] = VALUE_LINE.exec(line) ?? [];
    if (name) values?.set(name, text === undefined ? Number.parseInt(digits!, 16) : regUnquote(text));
  }
  return sessions;
}

/** One entry for each SSH session that names a host. Names that differ only in punctuation share an id. */
export function puttySessionsToEntries(
  sessions: PuttySessions,
  { idPrefix = 'putty' }: { idPrefix?: string } = {},
): SavedSshConnection[] {
  return [...sessions].flatMap(([name, values]): SavedSshConnection[] => {
    const text = (key: string, fallback = '') => String(values.get(key) ?? fallback);
    // PuTTY takes "user@host" as the name of a host too.
    const address = text('HostName').trim();
    const host = address.slice(address.lastIndexOf('@') + 1);
    const login = address.slice(0, -host.length - 1);
    if (text('Protocol', 'ssh').toLowerCase() !== 'ssh' || !host) return [];
    const port = values.get('PortNumber');
    return [
      {
        id: `${idPrefix}-${name.replace(/[^\w-]+/g, '_')}`,
        name,
        host,
        port: typeof port === 'number' && port > 0 ? port : 22,
        username: text('UserName').trim() || login,
        authMethod: 'password',
        ...(values.has('Password') && { password: text('Password') }),
        notes: 'Imported from PuTTY session',
      },
    ];
  });
}

/** The entry under an id that none of `saved` has, so that a later save or delete hits this one alone. */
export function withUniqueId<Entry extends { id: string }>(
  entry: Entry,
  saved: readonly { id: string }[],
): Entry {
  const taken = new Set(saved.map(({ id }) => id));
  let id = entry.id;
  for (let number = 2; taken.has(id); number++) id = `${entry.id}-${number}`;
  return { ...entry, id };
}

function decodeSessionName(key: string): string {
  const name = key.slice(key.lastIndexOf('\\') + 1);
  const byte = (_: string, digits: string) => CODE_PAGE.decode(Uint8Array.of(Number.parseInt(digits, 16)));
  return percentDecoded(name) ?? name.replace(/%([0-9a-f]{2})/gi, byte);
}

function regUnquote(text: string): string {
  return text.replace(/\\(.)/g, '$1');
}
