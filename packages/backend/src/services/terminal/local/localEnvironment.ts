import { childEnvironment } from '../../../util/childEnvironment.ts';

export const TERMINAL_TYPE = 'xterm-256color';

/** What shells and side-band commands start with; a server that the system starts has no terminal type of its own. */
export function localEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const inherited = Object.entries(childEnvironment(environment));
  const own = environment.npm_lifecycle_event
    ? inherited.filter((entry) => !isAddedByNpm(...entry))
    : inherited;
  return { TERM: TERMINAL_TYPE, ...Object.fromEntries(own) };
}

/** `npm start` describes this program's package, and names vi where the user has no editor: zsh then takes its keys. */
function isAddedByNpm(name: string, value: string): boolean {
  return name.startsWith('npm_') || (name === 'EDITOR' && value === 'vi');
}
