import { commandName, findProgram } from '../../command-lines/programs.ts';
import { findInner, readCommand } from '../../command-lines/readCommand.ts';
import { readLine } from '../../command-lines/readLine.ts';
import { PRINTED } from '../../command-lines/unquote.ts';
import { redactText } from './redactText.ts';

/** Nobody starts so many programs through each other. */
const MAX_STEPS = 10;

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
function findWay(command: readonly string[], steps = MAX_STEPS): string[] {
  if (steps === 0) return [];
  const words = withoutInterpreter(command);
  const readings = readCommand(words);
  // What may be an option's value may be a password.
  const { place } = readings.at(-1)!;
  const further = findInner(readings.slice(0, 1))
    .filter(({ run }) => run !== PRINTED)
    .flatMap(({ run }) =>
      typeof run === 'string' ? readLine(run, undefined).commands.map(({ meant }) => meant) : [run],
    )
    .map((inner) => findWay(inner, steps - 1))
    .find(({ length }) => length > 0);
  return [
    ...(findProgram(words).leads || place.length > 0 ? [commandName(words), ...place] : []),
    ...(further ?? []),
  ];
}

/** A script goes by its own name, whatever reads it: `/usr/bin/python3 /usr/bin/pgcli` is pgcli. */
function withoutInterpreter(command: readonly string[]): readonly string[] {
  const { script } = readCommand(command)[0]!;
  return script && script === command[1] ? command.slice(1) : command;
}
