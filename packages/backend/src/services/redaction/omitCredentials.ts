import { CREDENTIAL_FIELDS } from '@tovrel/shared/terminals/connectionConfigs.ts';

/** A tool call's arguments as its users may see them. */
export function omitCredentials(args: object): Record<string, unknown> {
  return JSON.parse(
    JSON.stringify(args, (name, value) => (CREDENTIAL_FIELDS.includes(name) ? undefined : value)),
  );
}
