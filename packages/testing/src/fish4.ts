// Stands in for fish 4 with the hooks of a tab: it edits lines and prints what the real one has been seen to print. An older
// fish reads and runs them.
import { spawnSync } from 'node:child_process';

const PROMPT = '\x1b[92mme\x1b(B\x1b[m@\x1b(B\x1b[mvm\x1b(B\x1b[m# ';
const PROMPT_WIDTH = 7;
const EDITS = '\x1b[?2004h\x1b[>4;1m\x1b[=5u\x1b=';
const RESTS = '\x1b[?2004l\x1b[>4;0m\x1b[=0u\x1b>';
const MISSING_LINE_END = `\x1b[2m⏎\x1b(B\x1b[m${' '.repeat(79)}\r⏎ \r\x1b[K`;

/** A paste begins and ends with one, and the tab has some of its own. */
const SEQUENCE = /^\x1b\[(\d+)([~hrd])/;
const SEQUENCE_LENGTH = 7;
const INCOMPLETE = /quotes are not balanced|Missing end/;

const [option, script = ''] = process.argv.slice(2);
if (option === '-c') process.exit(runInFish(script) ?? 1);

let line = '';
/** A begun line that has been taken away, and whether Enter brings it back. */
let kept = '';
let isHeld = false;
let unread = '';
let isPasting = false;

function runInFish(command: string): number | null {
  return spawnSync('/usr/bin/fish', ['-c', command], { stdio: 'inherit' }).status;
}

/** What fish has against the command; empty when it can run it. */
function findErrors(command: string): string {
  return String(spawnSync('/usr/bin/fish', ['--no-execute', '-c', command]).stderr);
}

/** The terminal adds the returns. */
const print = (text: string) => process.stdout.write(text.replaceAll('\r\n', '\n'));

function draw(isEditing: boolean): void {
  const column = PROMPT_WIDTH + line.length;
  print(
    `\x1b]0;~\x07\x1b[30m\x1b(B\x1b[m\r\x1b]133;A;special_key=1\x07${PROMPT}${line}\x1b[K\r\x1b[${column}C`,
  );
  print(isEditing ? EDITS : RESTS);
}

function enter(): void {
  if (isHeld) {
    giveBack();
    return;
  }
  // The real one waits for the next key before it awaits pastes again.
  const errors = findErrors(line);
  if (line.endsWith('\\') || INCOMPLETE.test(errors)) {
    line += '\n';
    print(`\r\n\x1b[${PROMPT_WIDTH}C${RESTS}`);
    return;
  }
  if (errors) {
    print(`\r\n${errors}${MISSING_LINE_END}`);
    draw(false);
  } else if (line.trim()) {
    print(
      `\r\n\x1b[30m\x1b(B\x1b[m\x1b]133;C;cmdline_url=${encodeURIComponent(line)}\x07${RESTS}\x1b]0;${line} ~\x07`,
    );
    process.stdin.setRawMode(false);
    const status = line.trim() === 'exit' ? process.exit(0) : runInFish(line);
    process.stdin.setRawMode(true);
    print(`\x1b]133;D;${status}\x07\x1b[?25h${MISSING_LINE_END}`);
    line = '';
    isHeld = kept !== '';
  } else print('\r\n');
  prompt();
}

function prompt(): void {
  print('\x1b]133;A;k=1\x07');
  draw(true);
}

function change(text: string): void {
  const rowsAbove = line.split('\n').length - 1;
  print(`${rowsAbove ? `\x1b[${rowsAbove}A` : ''}\r\x1b[J`);
  line = text;
  draw(true);
}

function giveBack(): void {
  change(kept + line);
  kept = '';
  isHeld = false;
}

function pressSequence(number: string, final: string): void {
  if (final === '~') isPasting = number === '200';
  else if (final === 'r') giveBack();
  else {
    if (final === 'h') {
      kept += line;
      isHeld = false;
    }
    if (line) change('');
  }
}

function press(key: string): void {
  if (isPasting || key >= ' ') {
    line += key;
    print(key);
  } else if (key === '\r' || key === '\n') enter();
  else if (key === '\x03') {
    print('^C\r\n');
    line = '';
    prompt();
  }
}

process.title = 'fish';
print('Welcome to fish, the friendly interactive shell\r\n\x1b]7;file://vm/\x07');
process.stdin.setRawMode(true).setEncoding('utf8');
prompt();
process.stdin.on('data', (keys: string) => {
  unread += keys;
  while (unread && !(unread.length < SEQUENCE_LENGTH && unread.startsWith('\x1b'))) {
    const [sequence, number = '', final = ''] = SEQUENCE.exec(unread) ?? [];
    if (sequence) pressSequence(number, final);
    else press(unread[0]!);
    unread = unread.slice(sequence?.length ?? 1);
  }
});
