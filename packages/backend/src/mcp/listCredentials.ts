import { type McpServerConfig, textValues } from './mcpConfig.ts';

const CREDENTIAL_NAME = /auth|cred|key|pass|pwd|secret|token/i;
/** `--api-key=…`, or a header handed to a relay as `Authorization: …`. */
const NAMED_ARGUMENT = /^-*([\w-]+)(?:=|:\s)\s*(.+)$/s;

/** The texts of a server's entry that nobody but the server may see. */
export function listCredentials({ headers, env, args = [], url, serverUrl }: McpServerConfig): string[] {
  const members = [...Object.entries(textValues(env)), ...args.map(nameArgument)];
  const addresses = [url, serverUrl, ...args, ...Object.values(textValues(env))].flatMap(
    (text = '') => URL.parse(text) ?? [],
  );
  const parameters = addresses.flatMap(({ searchParams }) => [...searchParams]);
  const named = [...members, ...parameters].filter(([name]) => CREDENTIAL_NAME.test(name));
  return [
    ...Object.values(textValues(headers)),
    ...named.map(([, value]) => value),
    ...addresses.map(({ password }) => password),
    // "Bearer …" is often repeated without its first word.
  ].flatMap((value) => [value, value.split(' ').at(-1)!]);
}

/** The name of a value is in the argument itself, or is the option before it. */
function nameArgument(
  argument: string,
  index: number,
  all: readonly string[],
): [name: string, value: string] {
  const [, name, value] = NAMED_ARGUMENT.exec(argument) ?? [];
  if (name && value) return [name, value];
  const before = all[index - 1] ?? '';
  return [before.startsWith('-') ? before : '', argument];
}
