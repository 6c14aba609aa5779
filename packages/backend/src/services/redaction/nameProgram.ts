import { commandName, findProgram, findVerb, type Program } from '../../command-lines/programs.ts';
import { findInner, readCommand } from '../../command-lines/readCommand.ts';
import { readLine } from '../../command-lines/readLine.ts';
import { PRINTED } from '../../command-lines/unquote.ts';
import { redactText } from './redactText.ts';

/** How a program that leads to another machine, container or account is told which. */
interface Lead {
  /** The options that tell it, with their values. */
  told?: RegExp;
  /** The words that tell it, such as a host. */
  operands?: number;
  /** The subcommands that lead there, where others do not. */
  behind?: RegExp;
}

const IN_CONTAINER = /^(attach|debug|exec|rsh|run|start)$/;

const LEADS: [names: string, lead: Lead][] = [
  [
    'autossh mosh ssh',
    { told: /^-([46ACGKNTXYafgknqstvxy]*[FJlp]|o ?(?i:hostname|port|proxyjump|user)\b)/, operands: 1 },
  ],
  ['telnet', { told: /^-l/, operands: 2 }],
  ['doas sudo', { told: /^-(u|[A-Za-z]+u |-user\b)/ }],
  ['runuser su', { told: /^-(u|-user\b)/, operands: 1 }],
  [
    'docker docker-compose nerdctl podman',
    {
      told: /^-(H|p |[dit]*u |-(connection|context|host|project-name|user)\b)/,
      operands: 1,
      behind: IN_CONTAINER,
    },
  ],
  [
    'kubectl oc',
    {
      told: /^-([cn]|-(as|cluster|container|context|kubeconfig|namespace|user)\b)/,
      operands: 1,
      behind: IN_CONTAINER,
    },
  ],
  [
    'gcloud incus limactl lxc machinectl multipass pct tsh vagrant virsh',
    { operands: 1, behind: /^(console|enter|exec|shell|ssh)$/ },
  ],
  ['aws', { told: /^--(profile|region|target)\b/, behind: /^start-session$/ }],
];

/**
 * What a system text may say of a command: the program's name and, where that leads to another machine, container or
 * account, which. Any other word of it may be a password.
 */
export function nameProgram(command: readonly string[]): string {
  const name = commandName(withoutInterpreter(command));
  const way = findWay(command);
  return redactText((way[0] === name ? way : [name, ...way]).join(' '));
}

/** The programs that lead elsewhere, each with where: from `sudo ssh -t jump ssh web1` one is on web1. */
function findWay(command: readonly string[]): string[] {
  const words = withoutInterpreter(command);
  const name = commandName(words);
  const lead = LEADS.find(([names]) => names.split(' ').includes(name))?.[1];
  const further = findInner(readCommand(words))
    .filter(({ run, isGuess }) => run !== PRINTED && !isGuess)
    .flatMap(({ run }) =>
      typeof run === 'string' ? readLine(run, undefined).commands.map(({ meant }) => meant) : [run],
    )
    .map(findWay)
    .find(({ length }) => length > 0);
  return [...(lead ? [name, ...tellWhere(words, lead)] : []), ...(further ?? [])];
}

/** A script goes by its own name, whatever reads it: `/usr/bin/python3 /usr/bin/pgcli` is pgcli. */
function withoutInterpreter(command: readonly string[]): readonly string[] {
  const { script } = readCommand(command)[0]!;
  return script && script === command[1] ? command.slice(1) : command;
}

function tellWhere(command: readonly string[], lead: Lead): string[] {
  const { told, behind, operands = 0 } = lead;
  const program = findVerb(command, 'exec') ?? findProgram(command);
  const where: string[] = [];
  let operandsLeft = behind ? undefined : operands;
  for (let position = 1; position < command.length; position++) {
    const word = command[position]!;
    if (word.startsWith('-')) {
      const option = takesNext(word, program) ? command.slice(position, ++position + 1) : [word];
      if (told?.test(option.join(' '))) where.push(...option);
    } else if (operandsLeft === undefined) {
      if (!behind!.test(word)) continue;
      where.push(word);
      operandsLeft = operands;
    } else if (operandsLeft-- > 0) where.push(word);
    else break;
  }
  return operandsLeft === undefined ? [] : where;
}

/** Whether the next word is the option's value, as it also may be where nobody knows the option. */
function takesNext(word: string, { options }: Program): boolean {
  const [, sign, name = ''] = /^(--?)(?!-)([^=]+)$/.exec(word) ?? [];
  const takesWord = (text: string) =>
    (options.get(text) ?? options.get('*') ?? { value: '' }).value !== undefined;
  return sign === '-'
    ? [...name].findIndex(takesWord) === name.length - 1
    : sign !== undefined && takesWord(name);
}
