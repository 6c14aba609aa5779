import { type Command, forEachChild, parse, type SyntaxNode } from 'unbash';
import { isShellName } from '../../../util/processes/isShellName.ts';

/** They hand their arguments and their input on to the shell of another user. */
const STARTS_LOGIN_SHELL = /^(?:\S*\/)?(?:su|runuser)$/;
const TAKES_TEXT_AS_OPTION = /^(?:\S*\/)?(?:flock|script)$/;
/** Whatever they are given, a shell reads. */
const READS_ITS_WORDS = /^(?:\S*\/)?(?:eval|trap|ssh|watch|parallel|tmux|screen|xterm)$/;
const READS_ITS_INPUT = /^(?:\S*\/)?(?:at|batch|crontab|parallel)$/;
const RUNS_FILES = /^(?:\.|source)$/;
/** What follows is a name: of a service, or of the shell that an account gets. */
const TAKES_NAME = /^(?:-u|--unit|-s|--shell)$/;
const INPUT_AS_FILE = /^(?:-|\/dev\/stdin|\/dev\/fd\/0|\/proc\/self\/fd\/0)$/;

const TEXT_OPTION = /^-\w*c$|^--command$/;
const OPTION_WITH_TEXT = /^-\w*c.|^--command=/s;
/** The options of ssh that take the next word. */
const SSH_OPTION_WITH_VALUE = /^-\w*[bcDEeFIiJLlmOopQRSWw]$/;

/**
 * Whether the text at `position` of a line comes to a shell a second time, where the quotes of the first are gone. What
 * goes through a variable or a file on its way there is not seen.
 */
export function isReadByAnotherShell(line: string, position: number): boolean {
  const holds = ({ pos, end }: SyntaxNode) => pos <= position && position < end;
  const visit = (node: SyntaxNode): boolean => {
    let isRead = false;
    if (node.type === 'Command') isRead = readsWord(node, holds);
    if (node.type === 'Pipeline') {
      const own = node.commands.findIndex(holds);
      isRead = own >= 0 && node.commands.slice(own + 1).some(readsInput);
    }
    forEachChild(node, (child) => {
      if (holds(child)) isRead ||= (isInputText(child) && readsInput(node)) || visit(child);
      // As in `echo … > >(bash)`.
      else isRead ||= child.type === 'Redirect' && child.operator.includes('>') && readsInput(child);
    });
    return isRead;
  };
  return visit(parse(line));
}

/** Whether the program reads the very text, and not a file of that name. */
function isInputText(node: SyntaxNode): boolean {
  return (
    node.type === 'HereString' || (node.type === 'Redirect' && node.target?.value.startsWith('<(') === true)
  );
}

function wordsOf({ name, args }: Command) {
  return name ? [name, ...args] : args;
}

function meant(word: SyntaxNode): string {
  return word.type === 'Word' ? word.value : '';
}

/** Whether the program reads commands behind "-c", else in a file, else in its input. */
function readsCommands(program: string): boolean {
  return isShellName(program) || STARTS_LOGIN_SHELL.test(program);
}

/** Whether the word starts a shell; one that a variable names may be any program. */
function isShell(texts: readonly string[], index: number): boolean {
  const text = texts[index]!;
  return readsCommands(text) ? !TAKES_NAME.test(texts[index - 1] ?? '') : index === 0 && text.startsWith('$');
}

function readsWord(command: Command, holds: (node: SyntaxNode) => boolean): boolean {
  const words = wordsOf(command);
  const own = words.findIndex(holds);
  const texts = words.map(meant);
  return texts.slice(0, Math.max(0, own)).some((text, index) => {
    if (READS_ITS_WORDS.test(text)) return !TAKES_NAME.test(texts[index - 1] ?? '');
    const startsShell = isShell(texts, index);
    if ((startsShell || RUNS_FILES.test(text)) && /^<\(/.test(texts[own]!)) return true;
    return (startsShell || TAKES_TEXT_AS_OPTION.test(text)) && own === findText(texts, index);
  });
}

/** Where the text stands that the shell at `shell` gets behind "-c"; -1 when it gets none. */
function findText(texts: readonly string[], shell: number): number {
  const option = texts.findIndex((text, index) => index > shell && TEXT_OPTION.test(text));
  const joined = texts.findIndex((text, index) => index > shell && OPTION_WITH_TEXT.test(text));
  if (option < 0) return joined;
  return texts.findIndex((text, index) => index > option && !text.startsWith('-'));
}

/** Whether something in it takes what comes in for commands. */
function readsInput(node: SyntaxNode): boolean {
  if (node.type === 'Command') {
    const texts = wordsOf(node).map(meant);
    if (texts.some((_text, index) => runsInput(texts, index))) return true;
  }
  let reads = false;
  forEachChild(node, (child) => {
    reads ||= readsInput(child);
  });
  return reads;
}

function runsInput(texts: readonly string[], index: number): boolean {
  const program = texts[index]!;
  const words = texts.slice(index + 1);
  if (READS_ITS_INPUT.test(program)) return true;
  // It builds the text out of what comes in.
  if (program === 'xargs') return words.some(readsCommands);
  if (RUNS_FILES.test(program)) return words.some((word) => INPUT_AS_FILE.test(word));
  if (program === 'ssh') {
    const operands = words.filter(
      (word, index) => !word.startsWith('-') && !SSH_OPTION_WITH_VALUE.test(words[index - 1] ?? ''),
    );
    const remote = operands.slice(1).join(' ');
    return !remote || remote.split(/[\s;|&]+/).some(readsCommands);
  }
  if (!isShell(texts, index) || findText(texts, index) >= 0) return false;
  const file = words.find((word) => !/^[-+]./.test(word));
  return (
    file === undefined || INPUT_AS_FILE.test(file) || STARTS_LOGIN_SHELL.test(program) || words.includes('-s')
  );
}
