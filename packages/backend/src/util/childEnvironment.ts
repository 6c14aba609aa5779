/** What only this process may know; a user or an agent that runs `env` in a tab must not meet it. */
const OWN_SECRETS: ReadonlySet<string> = new Set(['TOVREL_SECRETS_MASTER_KEY', 'KORBACKEND_API_KEY']);

/** The environment that every program started by this process receives: its own one without its secrets. */
export function childEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const child: Record<string, string> = {};
  for (const [name, value] of Object.entries(environment)) {
    // Windows treats names that differ only in case as one variable.
    if (value !== undefined && !OWN_SECRETS.has(name.toUpperCase())) child[name] = value;
  }
  return child;
}
