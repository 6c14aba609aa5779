const CREDENTIAL_FIELDS: ReadonlySet<string> = new Set(['password', 'privateKey', 'passphrase']);

/** A tool call's arguments as its users may see them. */
export function omitCredentials(args: Record<string, unknown>): Record<string, unknown> {
  return JSON.parse(JSON.stringify(args, (name, value) => (CREDENTIAL_FIELDS.has(name) ? undefined : value)));
}
