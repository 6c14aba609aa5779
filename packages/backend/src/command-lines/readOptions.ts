import { findInnerCommands } from './innerCommands.ts';

/** A command apart from its options, which may stand anywhere and be spelled in several ways. */
export interface PlainCommand {
  words: string[];
  /** The names of each, as it is written first, and with `=VALUE` where it has one. */
  options: string[][];
}

/** The names that options share, with `=` behind them where the next word may be the value. */
const OPTIONS: [commands: string, options: string][] = [
  ['apt, apt-get', 'c/config-file= o/option= t/target-release='],
  ['aws', 'endpoint-url= output= profile= query= region='],
  ['chgrp, chmod, chown', 'R/recursive'],
  ['curl', 'H/header= X/request= d/data= o/output= u/user='],
  ['del, erase, rd, remove-item, ri, rm, rmdir', 'r/R/recurse/recursive/s f/force/q'],
  ['dnf, yum', 'c/config= disablerepo= enablerepo='],
  ['docker, podman', 'H/host= c/context= config= l/log-level='],
  ['docker compose', 'env-file= f/file= p/project-name= profile= project-directory='],
  ['docker compose down', 'v/volumes'],
  ['docker rm, docker rmi, podman rm, podman rmi', 'f/force v/volumes'],
  ['gcloud', 'account= project= region= zone='],
  ['git', 'C= c= git-dir= namespace= work-tree='],
  ['git branch, git checkout, git clean, git push', 'd/delete f/force'],
  ['helm', 'kube-context= kubeconfig= n/namespace='],
  [
    'kubectl, oc',
    'as= c/container= cluster= context= f/filename= kubeconfig= l/selector= n/namespace= o/output=',
  ],
  ['sudo', 'g/group= u/user='],
  ['systemctl', 'H/host= M/machine= n/lines= o/output= p/property= s/signal= t/type='],
];

interface Option {
  names: string[];
  takesValue: boolean;
}

/** Words that name a command in the list above. */
const MAX_NAMES = 3;

const KNOWN = new Map(
  OPTIONS.flatMap(([commands, options]) => {
    const known = options.split(' ').map(toOption);
    return commands.split(', ').map((command) => [command, known] as const);
  }),
);

function toOption(text: string): Option {
  return { names: text.replace('=', '').split('/'), takesValue: text.endsWith('=') };
}

/** Parts the command from its options, but not from those of what it goes on to run. */
export function readOptions(command: readonly string[], isWindows: boolean): PlainCommand {
  const end = Math.min(command.length, ...findInnerCommands(command).map(({ start }) => start));
  const isOption = isWindows ? /^(-[a-z]|\/[a-z]$)/i : /^-./;
  const words = [command[0]!];
  const options: string[][] = [];
  let known = KNOWN.get(words[0]!.toLowerCase()) ?? [];
  const find = (name: string) =>
    known.find(
      ({ names }) =>
        names.includes(name) || (isWindows && names.some((other) => other.startsWith(name.toLowerCase()))),
    );
  for (let position = 1; position < end; position++) {
    const word = command[position]!;
    if (isOption.test(word)) {
      for (const [name, value] of splitOption(word, find, isWindows)) {
        const option = find(name);
        const given = value ?? (option?.takesValue ? command[++position] : undefined);
        const names = [name, ...(option?.names ?? [])];
        options.push(given === undefined ? names : names.map((other) => `${other}=${given}`));
      }
    } else {
      words.push(word);
      if (words.length <= MAX_NAMES) known = KNOWN.get(words.join(' ')) ?? known;
    }
  }
  return { words: [...words, ...command.slice(end)], options };
}

/** Longer words behind one dash are mostly one option, as in `find -delete`. */
const MAX_LETTERS = 4;

/** Letters behind one dash are an option each, up to one that takes the rest as its value. */
function splitOption(
  word: string,
  find: (name: string) => Option | undefined,
  isWindows: boolean,
): [name: string, value?: string][] {
  const [, dashes, text = '', value] = /^(--?|\/)([^=]*)(?:=(.*))?$/s.exec(word) ?? [];
  if (dashes !== '-' || find(text)) return [[text, value]];
  const letters = [...text];
  const taking = letters.findIndex((letter) => find(letter)?.takesValue);
  const own = taking < 0 ? letters : letters.slice(0, taking);
  const areLetters = isWindows ? own.every(find) : own.length <= MAX_LETTERS;
  if (!areLetters) return [[text, value]];
  const rest: [string, string?][] = taking < 0 ? [] : [[letters[taking]!, text.slice(taking + 1) || value]];
  return [...own.map((letter): [string] => [letter]), ...rest];
}
