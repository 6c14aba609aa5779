/** How a program that runs others reads its arguments. */
export interface Runner {
  /**
   * The letters of the short options whose value is the next word, then the names of the long ones. Behind `^` stand those
   * that take none.
   */
  options?: string;
  /** The words between the options and what is run, such as a host. */
  operands?: number;
  /** The words behind which the options begin, where that is not the program's name. */
  behind?: RegExp;
  /** What is run ends before this word. */
  until?: RegExp;
  /** A shell reads the words, joined, as a line. */
  isLine?: boolean;
}

const SUDO =
  'CDghpRrTtUu user group host prompt chdir chroot role type close-from other-user command-timeout';
const CONTAINER =
  '^dDiPqtT build detach init interactive no-deps no-TTY privileged publish-all quiet replace rm service-ports stdin tty';
const TMUX = /^(new(-session|-window|w)?|split(-window|w)|respawn-(pane|window)|run(-shell)?|send(-keys)?)$/;

const RUNNERS: [names: string, runner: Runner][] = [
  // Bash negates even behind a redirection, in a process substitution. "nocorrect", "noglob" and "-" are zsh's own.
  ['! - builtin command nocorrect noglob', {}],
  [
    'busybox caffeinate chronic dbus-run-session fakeroot nohup setsid torsocks toybox unshare wsl xvfb-run',
    {},
  ],
  ['arch-chroot chroot chrt gosu repeat su-exec taskset', { operands: 1 }],
  [
    'docker docker-compose incus kubectl lxc nerdctl oc podman',
    { options: CONTAINER, operands: 1, behind: /^(exec|run)$/ },
  ],
  ['call do else saps start start-process', {}],
  ['doas', { options: 'Cu' }],
  ['env', { options: 'CSu unset chdir split-string' }],
  ['exec', { options: 'a' }],
  ['find', { behind: /^-(exec|ok)(dir)?$/, until: /^[;+]$/ }],
  ['flock', { options: 'Ew timeout conflict-exit-code', operands: 1 }],
  ['if', { behind: /^exist$/i, operands: 1 }],
  ['ionice', { options: 'cnpPu class classdata' }],
  ['nice', { options: 'n adjustment' }],
  ['nsenter', { options: 'GSt target' }],
  ['pkexec', { options: ' user' }],
  ['runuser', { options: 'gGu user group supp-group' }],
  ['sshpass', { options: 'dfpP' }],
  ['stdbuf', { options: 'eio error input output' }],
  ['screen', { options: 'cehpSTt' }],
  ['ltrace strace', { options: 'abeEIoOpPsSuUX' }],
  ['sudo', { options: SUDO }],
  ['systemd-run', { options: 'EHMptu description gid machine property setenv slice uid unit' }],
  ['time', { options: 'fo format output' }],
  ['timeout', { options: 'ks kill-after signal', operands: 1 }],
  ['xargs', { options: 'adEILnPs arg-file delimiter max-args max-chars max-procs' }],

  ['cmd forfiles', { behind: /^\/[ck]$/i, isLine: true }],
  ['iex invoke-expression', { isLine: true }],
  ['powershell pwsh', { behind: /(^-c(ommand)?|(powershell|pwsh)(\.exe)?)$/i, isLine: true }],
  ['eval', { isLine: true }],
  ['parallel', { options: 'aIjNnS arg-file jobs sshlogin', until: /^:::/, isLine: true }],
  ['parallel-ssh pssh', { options: 'AehHloptxX', isLine: true }],
  ['autossh mosh ssh', { options: 'BbcDEeFIiJLlMmOopQRSWw', operands: 1, isLine: true }],
  ['tmux', { options: 'ceFnstxy', behind: TMUX, isLine: true }],
  ['trap', { until: /^([A-Z][A-Z\d]+|\d+)$/, isLine: true }],
  ['watch', { options: 'n interval', isLine: true }],
];

export const RUNNER_BY_NAME = new Map(
  RUNNERS.flatMap(([names, runner]) => names.split(' ').map((name) => [name, runner] as const)),
);

interface LineOption {
  names: RegExp;
  /** The line is the next word, or the rest of the same one. */
  option: RegExp;
  decode?: (text: string) => string;
}

export const LINE_OPTIONS: LineOption[] = [
  { names: /^alias$/, option: /^\w+=(.*)$/s },
  { names: /^ansible$/, option: /^(?:-a|--args(?:=|$))(.*)$/s },
  { names: /^env$/, option: /^(?:-[a-z]*S|--split-string(?:=|$))(.*)$/s },
  {
    names: /^(powershell|pwsh)$/,
    option: /^-e(?:c|nc\w*)?$()/i,
    decode: (text) => Buffer.from(text, 'base64').toString('utf16le'),
  },
  {
    names: /^([a-z]*sh|su|runuser|script|flock|gcloud|vagrant)$/,
    option: /^(?:-[A-Za-z]*c$|--(?:session-)?command(?:=|$))(.*)$/s,
  },
];

/** Without anything else to run, these run the lines that they read. */
export const READS_LINES = /^([a-z]*sh|su|sudo|doas|at|batch|source|\.)$/;

/** Their lines are none for bash. */
export const WINDOWS_SHELL = /^(cmd|forfiles|iex|invoke-expression|powershell|pwsh)$/;
