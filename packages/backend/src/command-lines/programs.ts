import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import { isShellName } from '../util/processes/isShellName.ts';
import { windowsNames } from './windows/windowsNames.ts';

/**
 * How words are run: as a COMMAND, in which one may hold several ARGUMENTS; by a shell, as a LINE of them all or a TEXT of the
 * first one, which may be in BASE64 or be given a new name; or as a SCRIPT, which the first one names.
 */
export type Started = 'COMMAND' | 'ARGUMENTS' | 'LINE' | 'TEXT' | 'BASE64' | 'ALIASES' | 'SCRIPT';

/** What reads the text that a program gets: a shell, or else an interpreter of another language. */
export type Reader = LineSystem | 'interpreter' | 'awk';

type Trait =
  /** What it starts gets names that it finds or reads, in the place of those up to a word such as ";". */
  | 'hands'
  /** What stands behind its operands, options too, is for what it starts. Its program's own stand in front of the verb. */
  | 'passes'
  /** It does what it reads as if that were among its words, like every command of PowerShell. */
  | 'client'
  /** It is known for what it shows or measures: who allows it has not allowed what it starts. */
  | 'shows'
  /** It changes nothing outside of its shell while it starts nothing, or while it also gives values to plain variables only. */
  | 'harmless'
  | 'plain'
  /** It gives values to the variables that it names, or does so behind "-v". */
  | 'sets'
  | 'sets-v'
  /** It takes words for numbers or variables, in whose brackets a shell runs what stands there. */
  | 'computes'
  /** It hands on its words, or what it reads, or writes that into the files that it names. */
  | 'prints'
  | 'copies'
  | 'writes'
  /** It runs an earlier line again. */
  | 'repeats'
  /** This reads the texts that it runs, and not bash. */
  | Reader;

export interface Option {
  /** The last one of its names. */
  name: string;
  /** Whether it has one, and how that is run: a PROGRAM gets what the other words would start. */
  value?: Started | 'PROGRAM' | '';
  /** What does the same as the whole command with this option. */
  does?: string;
  /** It only says where or how the command is carried out. */
  isPlace: boolean;
  /** It tells to which machine, container or account the program leads. */
  leads: boolean;
}

export interface Program {
  /** By each of their names. */
  options: ReadonlyMap<string, Option>;
  /** How many words stand before what it starts, such as a host. */
  operands: number;
  starts?: Started;
  /** Whether its options or operands tell to which machine, container or account it leads. */
  leads: boolean;
  /** With nothing else to run, it runs the lines that it reads. */
  readsLines: boolean;
  traits: ReadonlySet<Trait>;
}

/**
 * All that is known of programs, by their names, and of their verbs, which may also stand behind other words: how each is
 * called, as its manual tells it, and behind ";" its traits.
 *
 * An option has all its names, and "=" where the next word is its value, with how that is run; or ">" and what does the same.
 * "@" marks one that only says where or how, and "+" one that tells to which machine, container or account the program
 * leads. "*" stands for all other options: where it is missing, one that is not listed may take a word or not. Then come the
 * operands, of which a HOST, a PLACE and a USER tell that too, how the words behind them are run, and "<" if that may be
 * read instead.
 */
const PROGRAMS: Record<string, string> = {
  // Words of shells. The last six of the first line are zsh's and fish's own.
  '!|builtin|coproc|-|nocorrect|noglob|and|not|or': '* COMMAND',
  ':|[|cd|false|pwd|rem|sleep|test|true': '; harmless',
  '.|sh|source': 'O= o= init-file= rcfile= * SCRIPT <',
  alias: 'ALIASES',
  'break|continue|exit|return|shift': '; harmless computes',
  command: 'v= V= * COMMAND',
  'declare|export|integer|local|readonly|set|typeset': '; plain computes',
  echo: '; prints',
  eval: 'LINE',
  exec: 'a= * COMMAND',
  'fc|invoke-history': '; repeats',
  'getopts|vared': '; sets computes',
  'let|unset': '; computes',
  'mapfile|read|readarray|wait': 'C=TEXT *; sets harmless computes',
  'print|printf': '; sets-v computes prints',
  repeat: 'COUNT COMMAND; computes',
  trap: 'TEXT',
  // In a crontab, five times stand before a command, or one name for them.
  '*': 'HOUR DAY MONTH WEEKDAY COMMAND',
  '@': 'COMMAND',
  // The filters of network devices, shortened or not.
  'beg|begin|exc|exclude|i|inc|include|sec|section': '; harmless',

  // What runs another command.
  'busybox|call|catchsegv|chronic|entr|firejail|i386|linux32|linux64|toybox|unbuffer|valgrind|x86_64':
    '* COMMAND',
  caffeinate: 't= w= * COMMAND',
  'dbus-run-session': 'config-file= dbus-daemon= * COMMAND',
  fakeroot: 'b/fd-base= faked= i= l/lib= s= * COMMAND',
  numactl: `c/cpubind= C/physcpubind= i/interleave= m/membind= N/cpunodebind= p/preferred= P/preferred-many=
    w/weighted-interleave= * COMMAND`,
  prlimit: 'o/output= p/pid= * COMMAND',
  proot: 'b= i= k= m= q= r= R= S= v= w= * COMMAND',
  rlwrap: `b/break-chars= C/command-name= D/history-no-dupes= e/extra-char-after-completion= f/file=
    g/forget-matching= H/history-filename= l/logfile= M/multi-line-ext= O/only-cook= P/pre-given= q/quote-characters=
    s/histsize= S/substitute-prompt= t/set-term-name= w/wait-before-prompt= z/filter= * COMMAND`,
  setarch: '* ARCHITECTURE COMMAND',
  setpriv: `ambient-caps= apparmor-profile= bounding-set= egid= euid= groups= inh-caps= landlock-access=
    landlock-rule= pdeathsig= ptracer= regid= reuid= rgid= ruid= seccomp-filter= securebits= selinux-label= * COMMAND`,
  torsocks: 'a/address= p/pass= P/port= u/user= * COMMAND',
  unshare: `G/setgid= l/load-interp= R/root= S/setuid= w/wd= boottime= map-group= map-groups= map-user= map-users=
    monotonic= propagation= setgroups= * COMMAND`,
  'xvfb-run': 'e/error-file= f/auth-file= n/server-num= p/xauth-protocol= s/server-args= w/wait= * COMMAND',
  'nohup|setsid': '* COMMAND; shows',
  'arch-chroot|chroot|gosu|su-exec': 'u= groups= userspec= * PLACE COMMAND',
  'chrt|taskset': 'D/sched-deadline= P/sched-period= T/sched-runtime= * SETTING COMMAND',
  ansible: 'a/args=TEXT i/inventory= m/module-name= u/user= *',
  'at|batch|crontab': 'f= q= u= * <',
  'autossh|mosh|ssh': `b= B= c= D= e= E= +F= i= I= +J= +l= L= m= M= +o= O= +p= Q= R= S= w= W= client= server= ssh= * HOST
    LINE <`,
  'clush|parallel-ssh|pdsh|pssh': `e/errdir= f/fanout= F= g/host-glob= h/hosts/hostfile= H/host= j= l/user= m/mode= M=
    o/outdir= O/option/options= p/par= R/worker= s/groupsource= t/timeout/connect_timeout= u/command_timeout= w=
    x/extra-args= X/extra-arg= color= conf= groupsconf= pick= remote= topology= * LINE <`,
  'crictl|docker|docker-compose|nerdctl|podman debug|exec|run': `b d D i P q s t T build detach disable-content-trust
    init interactive no-deps no-healthcheck no-hosts no-TTY oom-kill-disable privileged publish-all quiet quiet-pull
    read-only remove-orphans replace rm rmi service-ports sig-proxy sync tls-verify tty use-aliases
    entrypoint=PROGRAM +u/user= *= PLACE COMMAND; passes`,
  'incus|lxc|multipass exec': `n q t T v disable-stdin force-interactive force-noninteractive no-map-working-directory
    quiet verbose *= PLACE COMMAND`,
  'kubectl|oc debug|exec|rsh|run':
    'i q t T privileged quiet replace rm share-processes stdin tty *= PLACE COMMAND',
  doas: 'C= +u= * COMMAND <',
  env: 'a/argv0= C/chdir= S/split-string=TEXT u/unset= * COMMAND; shows',
  'fd|fdfind': 'x/exec/X/exec-batch=COMMAND *; hands shows',
  find: 'delete>rm exec/execdir/ok/okdir=COMMAND *; hands shows',
  flock: 'c/command=TEXT E/conflict-exit-code= w/timeout= * FILE COMMAND',
  'gcloud|teleport|tsh ssh': `A d n N q t T v X Y dry-run force-key-file-overwrite internal-ip plain quiet
    troubleshoot tunnel-through-iap tty headless no-resume no-user-output-enabled command=TEXT l= p= project= zone=
    HOST LINE`,
  ionice: 'c/class= n/classdata= p/pid= P= u= * COMMAND; shows',
  'ip|limactl|machinectl|pct exec|shell': 'E/setenv= shell= uid= workdir= * PLACE COMMAND',
  ltrace: 'a/align= A= D/debug= e= F= l/library= n/indent= o/output= p= s= u= w/where= x= * COMMAND',
  nice: 'n/adjustment= * COMMAND; shows',
  nsenter: 'G/setgid= S/setuid= t/target= * COMMAND',
  parallel: `a/arg-file= C/colsep= d/delimiter= E= I= j/jobs/P/max-procs= J/profile= L= n/max-args=
    N/max-replace-args= s/max-chars= S/sshlogin= arg-file-sep= arg-sep= basefile/bf= basenameextensionreplace/bner=
    basenamereplace/bnr= bin= block/block-size= block-timeout/bt= compress-program= decompress-program= delay=
    dirnamereplace/dnr= env= extensionreplace/er= filter= group-by= halt/halt-on-error= header= id/semaphore-name=
    joblog/jl= limit= load= memfree= memsuspend= nice= parens= process-slot-var= recend= recstart= results/res=
    retries= return= rpl= rsync-opts= semaphore-timeout/st= seqreplace= shard= slotreplace= sql-and-worker=
    sql-master= sql-worker= ssh= ssh-delay= sshloginfile/slf= tagstring= template/tmpl= term-seq= timeout= tmpdir=
    total-jobs/total= transferfile/tf= trc= trim= workdir/wd= * LINE <; hands`,
  'perf record|stat|trace': `c/count= C/cpu= D/delay= e/event= F/freq= G/cgroup= I/interval-print= j/branch-filter=
    k/clockid= m/mmap-pages= M/metrics= o/output= p/pid= r/realtime/repeat= t/tid= u/uid= x/field-separator=
    call-graph= control= duration= filter= for-each-cgroup= interval-count= log-fd= max-events= max-size= max-stack=
    min-stack= post= pre= switch-max-files= timeout= * COMMAND`,
  pkexec: 'user= * COMMAND',
  runuser:
    'c/command/session-command=TEXT g/group= G/supp-group= s/shell= +u/user w/whitelist-environment= * USER COMMAND <',
  'salt cmd.run|cmd.shell': 'TEXT',
  screen: 'c= e= h= Logfile= p= s= S= t= T= * COMMAND',
  // A command of `screen`, which types it.
  stuff: 'TEXT',
  'script|vagrant': 'c/command=TEXT *',
  sg: 'c=TEXT * GROUP LINE',
  sshpass: 'd= f= p= P= * COMMAND',
  'start-stop-daemon': `a/startas/x/exec=PROGRAM c/chuid= d/chdir= g/group= I/iosched= k/umask= n/name= N/nicelevel=
    O/output= p/pidfile= P/procsched= r/chroot= R/retry= s/signal= u/user= env= notify-timeout= pid= ppid= stderr=
    stdout= * COMMAND`,
  stdbuf: 'e/error= i/input= o/output= * COMMAND; shows',
  strace: `a/columns= b/detach-on= e= E/env= I/interruptible= o/output= O/summary-syscall-overhead= p/attach=
    P/trace-path= s/string-limit= S/summary-sort-by= u/user= U/summary-columns= X/const-print-style= abbrev= argv0=
    fault= inject= kvm= raw= read= signal= status= syscall-limit= trace= verbose= write= * COMMAND`,
  su: 'c/command/session-command=TEXT g/group= G/supp-group= s/shell= w/whitelist-environment= * USER <',
  sudo: `C/close-from= D/chdir= g/group= h/host= p/prompt= r/role= R/chroot= t/type= T/command-timeout= +u/user=
    U/other-user= * COMMAND <`,
  'systemd-run': `E/setenv= H/host= M/machine= p/property= u/unit= background= description= gid= nice= on-active=
    on-boot= on-calendar= on-startup= on-unit-active= on-unit-inactive= path-property= service-type= slice=
    socket-property= timer-property= uid= working-directory= * COMMAND`,
  time: 'f/format= o/output= * COMMAND; shows',
  timeout: 'k/kill-after= nobreak s/signal= * DURATION COMMAND; shows harmless',
  'tmux new|new-session|neww|new-window|split-window|splitw|respawn-pane|respawn-window':
    'c= e= F= l= n= p= s= t= x= y= * LINE',
  'tmux run|run-shell|send|send-keys': 'c= d= N= t= * LINE',
  watch: 'n/interval= q/equexit= * LINE; shows',
  xargs: 'a/arg-file= d/delimiter= E= I= L= n/max-args= P/max-procs= s/max-chars= * COMMAND; hands shows',
  xterm: 'e=LINE T= geometry= *',

  // Languages whose programs often stand in a line, or in a here-document.
  'awk|gawk|mawk|nawk': 'F= f= i= v= * TEXT; awk shows',
  'bun|deno|node|nodejs': `e/p/pe/eval/print=TEXT C/conditions= r/require= env-file= import= input-type= loader=
    title= * SCRIPT <; interpreter`,
  'lua|python': 'c/e=TEXT l= W= X= * SCRIPT <; interpreter',
  perl: 'e/E=TEXT I= * SCRIPT <; interpreter',
  php: 'B/E/r/R=TEXT c= d= F= S= t= z= * SCRIPT <; interpreter',
  ruby: 'e=TEXT C= E= I= r= * SCRIPT <; interpreter',

  // Windows.
  cmd: 'c/k=LINE *; cmd',
  'invoke-expression': 'LINE; windows',
  'new-alias|set-alias': 'description= option= scope= * NAME COMMAND',
  'powershell|pwsh': 'c/command=LINE encodedcommand/ec=BASE64 executionpolicy= windowstyle= LINE; windows',
  'psexec|psexec64': 'a= c d e f h l n= p= r= s u= v w= x accepteula nobanner COMMAND; cmd',
  runas: 'user= TEXT; cmd',
  'start-process': 'd= verb= windowstyle= ARGUMENTS; cmd',
  'forfiles|schtasks': 'c/tr=TEXT *; cmd',
  winrs: 'p/password= r/remote= u/username= * LINE; cmd',
  wmic: '; cmd',
  'wmic create': 'TEXT',
  wsl: 'd/distribution= u/user= cd= shell-type= * COMMAND',

  // Others, for their options.
  'adduser|chsh|useradd|usermod': 's/shell=',
  aws: '@output= @+profile= @+region=',
  'aws start-session': '+target= <',
  cat: '; copies',
  'chgrp|chmod|chown': 'R/recursive',
  curl: 'H/header= X/request= d/data= o/output= u/user=',
  'mongosh|mysql|psql|redis-cli|sqlite3': 'h/host=; client',
  'remove-item|rm': 'r/R/s/recursive/recurse f/q/force',
  'docker|docker-compose': '+H/host= +c/context= +p/project-name=',
  'nerdctl|podman': '+H/host= +c/connection/context=',
  'docker|docker-compose|kubectl|nerdctl|oc|podman attach|start': 'a/attach i/interactive/stdin t/tty PLACE',
  'docker|podman|docker-compose down|rm|rmi': 'f/force v/volumes',
  git: '@C= @no-pager c=',
  'git branch|checkout|clean|push': 'd/delete f/force',
  helm: '@n/namespace= @kube-context=',
  journalctl: 'u/unit=',
  'incus|lxc|multipass console|shell': 'PLACE COMMAND',
  'kubectl|oc': `@+n/namespace= @+context= +as= +c/container= +cluster= +kubeconfig= +user= f/filename= l/selector=
    o/output=`,
  'pct|vagrant|virsh console|enter|ssh': 'PLACE',
  sed: 'in-place/i',
  shutdown: 'a c d= f g h i k l m= n p r s t=; cmd',
  tee: '; copies writes',
  taskkill: 'f/force im/name= pid/id= t; cmd',
  telnet: 'b= e= k= +l= n= S= X= * HOST PLACE',
  systemctl: '@l/full @no-legend @no-pager @plain H/host= M/machine= s/signal=',
};

/**
 * Commands that do the same: a ban on one of them is one on each. What is in capitals stands for a word, and REST for all
 * that follow, if any: where it is missing, they mean nothing to the others.
 */
export const SAME_COMMANDS = [
  'apt REST, apt-get REST',
  'dnf REST, yum REST',
  'docker compose REST, docker-compose REST',
  'docker image rm REST, docker rmi REST',
  'docker container REST, docker REST',
  'helm delete REST, helm uninstall REST',
  'npm i REST, npm install REST',
  'kill REST, stop-process REST, taskkill REST',
  `kubectl delete namespace REST, kubectl delete namespaces REST, kubectl delete ns REST, kubectl delete namespace/REST,
   kubectl delete ns/REST`,
  'pip REST, pip3 REST, python -m pip REST, python3 -m pip REST',
  'rm REST, unlink REST',
  'net stop REST, sc stop REST, stop-service REST',
  'terraform apply -destroy REST, terraform destroy REST',
  'reboot, systemctl reboot, shutdown -r, shutdown -r now, init 6, telinit 6, restart-computer',
  'shutdown -c, shutdown -a',
  `halt, poweroff, systemctl halt, systemctl poweroff, shutdown, shutdown now, shutdown -h, shutdown -h now, shutdown -s,
   init 0, telinit 0, stop-computer`,
  'systemctl VERB UNIT.service, systemctl VERB UNIT, service UNIT VERB',
].map((commands) => commands.split(/,\s+/));

const STARTED = /^(COMMAND|ARGUMENTS|LINE|TEXT|BASE64|ALIASES|SCRIPT)$/;
/** Not the words in capitals, which stand behind the options. */
const OPTION = /(?<!\S)(?![A-Z\d]{2,}(?!\S)|<)(@?)(\+?)([^\s=>]+)(?:=(\S*)|>(\S+))?/g;

const BY_NAME = new Map(
  Object.entries(PROGRAMS).flatMap(([names, text]) => {
    const program = toProgram(text);
    const [programs = '', verbs] = names.split(' ');
    const ends = verbs?.split('|').map((verb) => ` ${verb}`) ?? [''];
    return programs.split('|').flatMap((name) => ends.map((end) => [name + end, program] as const));
  }),
);

function toProgram(text: string): Program {
  const [usage = '', traits = ''] = text.split(';');
  const options = new Map<string, Option>();
  for (const [, place, lead, names = '', value, does] of usage.matchAll(OPTION)) {
    const name = names.replace(/.*\//, '');
    const option = {
      name,
      value: value as Option['value'],
      does,
      isPlace: place === '@',
      leads: lead === '+',
    };
    for (const other of names.split('/')) options.set(other, option);
  }
  const words = usage.match(/(?<!\S)[A-Z\d]{2,}(?!\S)/g) ?? [];
  const operands = words.filter((word) => !STARTED.test(word));
  return {
    options,
    operands: operands.length,
    starts: words[operands.length] as Started | undefined,
    leads:
      operands.some((word) => /^(HOST|PLACE|USER)$/.test(word)) ||
      [...options.values()].some((option) => option.leads),
    readsLines: usage.endsWith('<'),
    traits: new Set(traits.trim().split(' ') as Trait[]),
  };
}

/** Any program that the table does not know. */
export const UNKNOWN = toProgram('');

/** The program's own name, of the path by which it is called; Windows and macOS run it in any letter case. */
export function commandName([first = '']: readonly string[]): string {
  return first.toLowerCase().replaceAll(/^.*[\\/]|\.exe$/gs, '');
}

export function findProgram(command: readonly string[]): Program {
  const name = commandName(command);
  // The architecture may be left out in front of options.
  if (name === 'setarch' && command[1]?.startsWith('-')) return BY_NAME.get('linux64')!;
  const names = [name, windowsNames(name)[0]!, name.replace(/[\d.]+$/, '')];
  const program = names.map((other) => BY_NAME.get(other)).find((known) => known);
  if (program) return program;
  if (/^\d[\d,-]*$/.test(name)) return BY_NAME.get('*')!;
  if (name.startsWith('@')) return BY_NAME.get('@')!;
  // What a variable names may be a shell.
  return isShellName(name) || /^\$[$()]*$/.test(name) ? BY_NAME.get('sh')! : UNKNOWN;
}

/** What is known of the word behind the program, if it is one of its verbs. */
export const findVerb = (command: readonly string[], word: string) =>
  BY_NAME.get(`${commandName(command)} ${word}`);

/** Whatever else an unknown program is, a shell among its words is most likely started. */
export const startsShell = (program: Program, word: string) =>
  program === UNKNOWN && (isShellName(word) || /^(cmd|powershell)(\.exe)?$/i.test(word));

/** What reads the texts that the program runs, where that is not bash. */
export const readerOf = ({ traits }: Program): Reader | undefined =>
  (['awk', 'cmd', 'interpreter', 'windows'] as const).find((reader) => traits.has(reader));
