import { commandName } from '../command-lines/programs.ts';
import { cmdletOf } from '../command-lines/windows/windowsNames.ts';

/** By what these programs send more than a question. All others only look for a port, or are not told where it is. */
const SENDS = new Map([
  [
    'curl',
    // The letters that come first take no value, so that others may follow them in one word.
    / (-[\d#BGIJLMNORSVZafgijklnpqsv]*([dFKT]|X(?! *GET\b))|--(config|data|form|json|request(?![ =]GET\b)|upload)|(?!https?:)\w+:\/\/)/,
  ],
  ['wget', / (-e|--(body|config|execute|method(?![ =]GET\b)|post))/],
  ['invoke-restmethod', / -(b|i|m\w*[ :](?!get\b))/i],
  ['invoke-webrequest', / -(b|i|m\w*[ :](?!get\b))/i],
  ['http', / /],
  ['websocat', / /],
]);

const pattern = (port: number) => `0*${port}(?!\\d)`;

/** The words by which a command sends something to a port of Tovrel's own, where a request can change every rule. */
export function findOwnAddresses(command: readonly string[], port: number): string[] {
  const name = commandName(command);
  const sends = SENDS.get(cmdletOf(name) ?? name);
  if (!sends?.test(command.join(' '))) return [];
  const address = new RegExp(`(?<!\\d)${pattern(port)}`);
  return command.filter((word) => address.test(word));
}

/** Whether bash itself would send something there; an empty line only shows whether somebody listens. */
export function writesToOwnPort(line: string, port: number): boolean {
  return new RegExp(`(?<!\\becho\\s*)>\\s*["']?/dev/tcp/[^\\s/]+/${pattern(port)}`).test(line);
}
