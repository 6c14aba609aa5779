import { childEnvironment } from '../../../util/processes/childEnvironment.ts';

export const TERMINAL_TYPE = 'xterm-256color';

/** No terminal type says that a terminal shows all colours; programs look for this. */
export const COLOR_SUPPORT = { COLORTERM: 'truecolor' };

/** What shells and side-band commands start with; a server that the system starts has no terminal type of its own. */
export function localEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  return { TERM: TERMINAL_TYPE, ...childEnvironment(environment) };
}
