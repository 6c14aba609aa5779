import { delimiter } from 'node:path';

/** What only this process may know; a user or an agent that runs `env` in a tab must not meet it. */
const OWN_SECRETS: ReadonlySet<string> = new Set(['TOVREL_SECRETS_MASTER_KEY', 'KORBACKEND_API_KEY']);

/** The environment that every program started by this process receives: the user's, without our secrets. */
export function childEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const isStartedByNpm = environment.npm_lifecycle_event !== undefined;
  const child: Record<string, string> = {};
  for (const [name, value] of Object.entries(environment)) {
    // Windows treats names that differ only in case as one variable.
    if (value === undefined || OWN_SECRETS.has(name.toUpperCase())) continue;
    const kept = isStartedByNpm ? withoutNpmsShare(name, value) : value;
    if (kept !== undefined) child[name] = kept;
  }
  return child;
}

/**
 * `npm start` describes this program's package, puts its programs before the user's own (`node` among them), and names
 * vi where the user has no editor, from which zsh takes its keys.
 */
function withoutNpmsShare(name: string, value: string): string | undefined {
  if (/^(npm_.*|INIT_CWD|COLOR|NODE)$/.test(name) || (name === 'EDITOR' && value === 'vi')) return undefined;
  if (name.toUpperCase() !== 'PATH') return value;
  const folders = value.split(delimiter);
  const lastOfNpm = folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin'));
  return folders
    .filter((folder, index) => index > lastOfNpm || !/(node_modules[\\/]\.bin|node-gyp-bin)$/.test(folder))
    .join(delimiter);
}
