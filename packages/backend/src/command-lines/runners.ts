import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import { isShellName } from '../util/processes/isShellName.ts';
import { isInterpreter } from './programTexts.ts';

/** How a program that runs others reads its arguments. */
export interface Runner {
  /**
   * The letters of the short options whose value is the next word, then the names of the long ones. Behind `^` stand those
   * that take none.
   */
  options?: string | RegExp;
  /** The words between the options and what is run, such as a host. */
  operands?: number;
  /**
   * The words behind which the options begin, where that is not the program's name. What it catches as "first" of such a
   * word is already part of the rest.
   */
  behind?: RegExp;
  /** What is run ends before this word. */
  until?: RegExp;
  /**
   * A shell reads what is run as a line: all words, joined, or only the first one, which may be encoded. Or the words behind
   * the first one hold several arguments each.
   */
  line?: 'words' | 'word' | 'base64' | 'arguments';
}

const SUDO =
  'CDghpRrTtUu user group host prompt chdir chroot role type close-from other-user command-timeout';
const CONTAINER: Runner = {
  options:
    '^dDiPqtT build detach init interactive no-deps no-healthcheck no-TTY oom-kill-disable privileged publish-all quiet quiet-pull read-only remove-orphans replace rm service-ports share-processes stdin tty',
  operands: 1,
  behind: /^(debug|exec|rsh|run)$/,
};
const TMUX = /^(new(-session|-window|w)?|split(-window|w)|respawn-(pane|window)|run(-shell)?|send(-keys)?)$/;
const START_PROCESS: Runner = {
  options: /^(-([cerv]|w[io])\w*|\/d)$/i,
  behind: /^(-f\w*|\/[a-z]{2,}|(.*\\)?(saps|start|start-process)(\.exe)?)$/i,
  line: 'arguments',
};
/** Its name, `-Command`, or the value of `-ExecutionPolicy`. */
const POWERSHELL = /(^-c(ommand)?|^(bypass|remotesigned|unrestricted)|(powershell|pwsh)(\.exe)?)$/i;

const RUNNERS: [names: string, runner: Runner][] = [
  // Bash takes "!" and "coproc" for its own even behind a redirection, in a process substitution. "nocorrect", "noglob" and
  // "-" are zsh's own, and "and", "not" and "or" are fish's.
  ['! - and builtin command coproc nocorrect noglob not or', {}],
  [
    'busybox caffeinate call catchsegv chronic dbus-run-session entr fakeroot firejail linux32 linux64 nohup numactl',
    {},
  ],
  ['prlimit proot rlwrap setpriv setsid torsocks toybox unbuffer unshare valgrind xvfb-run', {}],
  ['arch-chroot chroot chrt gosu repeat setarch su-exec taskset', { operands: 1 }],
  ['nal new-alias sal set-alias', { operands: 1 }],
  ['crictl docker docker-compose incus kubectl lxc multipass nerdctl oc podman', CONTAINER],
  ['docker nerdctl podman', { behind: /^--entrypoint(=|$)(?<first>.*)$/s }],
  ['doas', { options: 'Cu' }],
  ['env', { options: 'CSu unset chdir split-string' }],
  ['exec', { options: 'a' }],
  ['find', { behind: /^-(exec|ok)(dir)?$/, until: /^[;+]$/ }],
  ['flock', { options: 'Ew timeout conflict-exit-code', operands: 1 }],
  ['ip pct', { operands: 1, behind: /^exec$/ }],
  ['ionice', { options: 'cnpPu class classdata' }],
  ['limactl machinectl', { operands: 1, behind: /^shell$/ }],
  ['nice', { options: 'n adjustment' }],
  ['nsenter', { options: 'GSt target' }],
  ['perf', { options: 'eo', behind: /^(record|stat|trace)$/ }],
  ['pkexec', { options: ' user' }],
  ['psexec psexec64', { options: /^-[npuw]$/i, behind: /^(\\\\.*|psexec(64)?(\.exe)?)$/i }],
  ['runuser', { options: 'gGu user group supp-group' }],
  ['saps start start-process', START_PROCESS],
  ['sshpass', { options: 'dfpP' }],
  ['start-stop-daemon', { behind: /^(-[ax]|--exec|--startas)$/ }],
  ['stdbuf', { options: 'eio error input output' }],
  ['screen', { options: 'cehpSTt' }],
  ['ltrace strace', { options: 'abeEIoOpPsSuUX' }],
  ['sudo', { options: SUDO }],
  ['systemd-run', { options: 'EHMpu description gid machine property setenv slice uid unit' }],
  ['time', { options: 'fo format output' }],
  ['timeout', { options: 'ks kill-after signal', operands: 1 }],
  ['wsl', { options: 'du cd distribution shell-type user' }],
  ['xargs', { options: 'adEILnPs arg-file delimiter max-args max-chars max-procs' }],

  ['cmd forfiles', { behind: /^\/[ck]$/i, line: 'words' }],
  ['schtasks', { behind: /^\/tr$/i, line: 'word' }],
  ['runas', { behind: /^\/user:/i, line: 'word' }],
  ['winrs', { behind: /^[-/]r(emote)?:/i, line: 'words' }],
  ['wmic', { behind: /^create$/i, line: 'word' }],
  ['iex invoke-expression', { line: 'words' }],
  ['powershell pwsh', { behind: POWERSHELL, line: 'words' }],
  ['eval', { line: 'words' }],
  ['parallel', { options: 'aIjNnS arg-file jobs sshlogin', until: /^:::/, line: 'words' }],
  ['clush pdsh', { options: 'fgloRtuwXx', line: 'words' }],
  ['gcloud teleport tsh', { options: 'lp', operands: 1, behind: /^ssh$/, line: 'words' }],
  ['salt', { behind: /^cmd\.(run|shell)$/, line: 'word' }],
  ['sg', { operands: 1, line: 'words' }],
  ['parallel-ssh pssh', { options: 'AehHloptxX', line: 'words' }],
  ['autossh mosh ssh', { options: 'BbcDEeFIiJLlMmOopQRSWw', operands: 1, line: 'words' }],
  ['tmux', { options: 'ceFnstxy', behind: TMUX, line: 'words' }],
  ['trap', { until: /^([A-Z][A-Z\d]+|\d+)$/, line: 'words' }],
  ['watch', { options: 'n interval', line: 'words' }],

  ['alias', { behind: /^\w+=(?<first>.*)$/s, line: 'word' }],
  ['ansible', { behind: /^(-[bKkv]*a|--args(=|$))(?<first>.*)$/s, line: 'word' }],
  ['env', { behind: /^(-[a-z]*S|--split-string(=|$))(?<first>.*)$/s, line: 'word' }],
  ['flock runuser script sg su vagrant', { behind: /^-[A-Za-z]*?c(?<first>.*)$/s, line: 'word' }],
  ['flock gcloud runuser script su', { behind: /^--(session-)?command(=|$)(?<first>.*)$/s, line: 'word' }],
  ['powershell pwsh', { behind: /^-e(c|nc\w*)?(:(?<first>.+))?$/i, line: 'base64' }],
  ['screen', { behind: /^stuff$/, line: 'word' }],
  ['xterm', { behind: /^-e$/, line: 'words' }],
];

/** `bash -c LINE`; what a variable names may be a shell. */
export const SHELL: Runner = { options: 'oO rcfile init-file', behind: /^-\w*c\w*$/, line: 'word' };

/** `python3 -c PROGRAM`. */
const INTERPRETER: Runner = { behind: /^(-\w*[ceEpr]|--eval|--print)$/, line: 'word' };
const AWK: Runner = { options: 'Fifv', line: 'word' };

export const isShell = (name: string) => isShellName(name) || /^(\$[$()]*|\.|source)$/.test(name);

export function runnersOf(name: string): readonly Runner[] {
  // In a crontab, five times stand before a command, or one name for them.
  if (/^(\d[\d,-]*|\*)$/.test(name)) return [{ operands: 4 }];
  if (name.startsWith('@')) return [{}];
  const runners = RUNNERS.filter(([names]) => names.split(' ').includes(name)).map(([, runner]) => runner);
  if (runners.length > 0) return runners;
  if (isInterpreter(name)) return [name.endsWith('awk') ? AWK : INTERPRETER];
  return isShell(name) ? [SHELL] : [];
}

/** Without anything else to run, these run the lines that they read. */
export const READS_LINES = /^(at|autossh|batch|crontab|doas|mosh|parallel(-ssh)?|pssh|runuser|ssh|su|sudo)$/;

/** What reads the text that such a program gets: a shell, or else an interpreter of another language. */
export type Reader = LineSystem | 'interpreter';

export function readerOf(name: string): Reader | undefined {
  if (isInterpreter(name)) return 'interpreter';
  if (/^(cmd|forfiles|runas|schtasks|winrs|wmic)$/.test(name)) return 'cmd';
  return /^(iex|invoke-expression|powershell|pwsh)$/.test(name) ? 'windows' : undefined;
}
