import { childEnvironment } from '../../../util/processes/childEnvironment.ts';

export const TERMINAL_TYPE = 'xterm-256color';

/** No terminal type says that a terminal shows all colours; programs look for this. */
export const COLOR_SUPPORT = { COLORTERM: 'truecolor' };

/**
 * By these a terminal or a multiplexer tells its programs of itself and its window. A Mac's start files keep the history of
 * its own terminal apart by them, and tmux refuses to start.
 */
const OTHER_TERMINAL =
  /^(?:TERM_(?:PROGRAM|SESSION).*|(?:ALACRITTY|GHOSTTY|GNOME_TERMINAL|ITERM|KITTY|KONSOLE|LC_TERMINAL|SHELL_SESSION|TMUX|VSCODE|VTE|WEZTERM|WT|ZELLIJ)(?:_.*)?|SSH_TTY|STY|TERMCAP|TERMINAL_EMULATOR|WINDOW|WINDOWID|COLUMNS|LINES)$/;

/** What shells and side-band commands start with; a server that the system starts has no terminal type of its own. */
export function localEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const inherited = Object.entries(childEnvironment(environment));
  return {
    TERM: TERMINAL_TYPE,
    ...Object.fromEntries(inherited.filter(([name]) => !OTHER_TERMINAL.test(name))),
  };
}
