import type { SyntaxNode } from 'unbash';
import { ANY_COMMAND, type LineCommand, NAMELESS } from './findCommands.ts';
import { findGivenValues } from './givenValues.ts';

const START_FILE =
  /(^|[\\/])(\.?bash(\.bash)?rc(\.d\/[^/]+)?|\.bash_(aliases|completion|log(in|out)|profile)|\.(c|k)shrc|\.inputrc|\.profile|etc\/profile|\.?z(log(in|out)|profile|sh(env|rc))|config\.fish|(Microsoft\.\w+_)?profile\.ps1|(conf|profile)\.d\/[^/]+\.(fish|sh))$/i;

/** Whether shells run the file by themselves when they start or end, so that writing there runs commands later. */
export function isStartFile(path: string): boolean {
  return START_FILE.test(path);
}

/** Tovrel's rules, settings and secrets, by the names that they have where nobody has chosen others. */
const OWN_FILE = /(^|[\\/])((Tovrel|\.kor(backend|vash)-data)[\\/][^\\/]+\.(json|key)|command-policy\.json)$/;

/** What others than shells run. */
const COMMAND_FILES = [
  // By the clock, at a start or at a login.
  /^(\/private)?\/etc\/(anacrontab|cron(tab|\.\w+\/.+)|environment|init\.d\/.+|ld\.so\.preload|rc\.local)$/,
  /^(\/private)?\/(usr|var)\/(lib|spool)\/cron\/.+$/,
  /(^\/(etc|run|(usr\/)?(local\/)?lib)|\/\.config|\/\.local\/share)\/systemd\/(system|user)\/.+$/,
  /(\.config|\/etc\/xdg)\/autostart\/.+$|Library\/Launch(Agents|Daemons)\/.+$|Programs\/Startup\/.+$/i,
  /(^|\/)\.(login|logout|mkshrc|pam_environment|tcshrc|x(initrc|profile|session(rc)?))$/,
  // For whoever has a key.
  /(^|\/)((administrators_)?authorized_keys2?|\.ssh\/(config|environment|rc))$/i,
  // For what otherwise only shows something, such as `git status`, `kubectl get` or the name of a command.
  /(^|\/)([^/]*\.git\/(.+\/)?(config(\.worktree)?|hooks\/.+)|\.gitconfig|\.config\/git\/config|etc\/gitconfig)$/i,
  /(^|\/)(\.(aws|kube)\/(config|credentials)|\.(psql|sqlite)rc|(\.config|etc)\/fish\/(completions|functions)\/.+)$/i,
];

/** No system opens a longer path, and the patterns would take long for it. */
const MAX_PATH_LENGTH = 32_767;

/** Whether others than shells run what stands in the file, by themselves or for a command that only shows something. */
export function isCommandFile(path: string): boolean {
  const plainPath = path.replaceAll('\\', '/');
  return path.length <= MAX_PATH_LENGTH && COMMAND_FILES.some((files) => files.test(plainPath));
}

/**
 * What writing to the file counts as, as far as a path alone can tell. Who writes Tovrel's rules or a start file decides what
 * every later line means; any other file runs only what it holds.
 */
export function commandsByWriting(path: string): LineCommand[] {
  if (isStartFile(path) || OWN_FILE.test(path)) return [ANY_COMMAND];
  return isCommandFile(path) ? [NAMELESS] : [];
}

/** The same for all files into which a line of bash writes. */
export function commandsByRedirecting(nodes: readonly SyntaxNode[]): LineCommand[] {
  const targets = nodes.flatMap((node) =>
    node.type === 'Redirect' && node.operator !== '<' && node.target ? [node.target] : [],
  );
  const written = targets.map(({ value }) => value);
  const isVariable = written.some((value) => /(\$\w+|[})])$/.test(value));
  const variables = written.map((value) => /\$\{?(\w+)\b[^$)]*$/.exec(value)?.[1]);
  const given = (isVariable ? findGivenValues(nodes) : []).flatMap((text) => {
    const commands = text.split(/[=()\s]+/).flatMap(commandsByWriting);
    // What another variable names may only be read, as by `KUBECONFIG=~/.kube/config`.
    const isWritten = variables.includes(text.split(/\W/, 1)[0]);
    return commands.filter((command) => isWritten || command === ANY_COMMAND);
  });
  const isPattern = targets.some(({ parts }) => parts?.some(({ type }) => /Glob|Brace/.test(type)));
  return isPattern ? [ANY_COMMAND] : [...written.flatMap(commandsByWriting), ...given];
}
