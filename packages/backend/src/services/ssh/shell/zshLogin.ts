import { randomBytes } from 'node:crypto';
import { buildZshStartFiles } from '../../terminal/shell/shellIntegrationScripts.ts';
import { decoded, hooksAreReady, INTRODUCTION } from './unixHooks.ts';

/**
 * The command that turns the login shell, a zsh, into one that starts as it always does, and with hooks. Whatever is typed
 * into a zsh stays in its history, so the hooks come as start files, which the shell removes when it has read them.
 */
export function buildZshLogin(): string {
  const directory = `/tmp/korvash-zsh-${randomBytes(16).toString('hex')}`;
  const files = buildZshStartFiles(directory, undefined);
  files['.zshenv'] =
    `__korvash_introduce() {\n${INTRODUCTION}\n${hooksAreReady('[[ ! -o interactive ]]')}\n}\n${files['.zshenv']}`;
  files['.zlogin'] += `command rm -rf ${directory}\n__korvash_introduce\nunfunction __korvash_introduce\n`;
  const written = Object.entries(files).map(
    ([name, text]) => `print -rn -- "${decoded(text)}" > ${directory}/${name}`,
  );
  const start = 'exec -a -zsh "$SHELL"';
  return `(umask 077; mkdir ${directory} && ${written.join(' && ')}) && ZDOTDIR=${directory} ${start}\n${start}`;
}
