/** What a network device prints for a command. Longer than a page, it stops at ` --More-- ` until a key comes. */
const ANSWERS: Record<string, string[]> = {
  'show clock': ['12:00:00.123 UTC'],
  'show run': Array.from({ length: 50 }, (_, line) => `interface Vlan${line}`),
};
const UNKNOWN = ['          ^', "% Invalid input detected at '^' marker.", ''];
const PAGE_LENGTH = 23;
const MORE = ' --More-- ';

/** A switch at its command line, which has nothing to say until it is sent something. */
export class ScriptedSwitch {
  readonly #prompt: string;
  readonly #print: (text: string) => void;
  readonly #lines: string[];
  #line = '';
  #unshown: string[] = [];

  /** Each line that it is sent is added to `lines`. */
  constructor(prompt: string, print: (text: string) => void, lines: string[] = []) {
    this.#prompt = prompt;
    this.#lines = lines;
    this.#print = print;
  }

  write(keys: string): void {
    for (const key of keys) this.#press(key);
  }

  #press(key: string): void {
    if (this.#unshown.length > 0) {
      this.#print(`${'\b'.repeat(MORE.length)}${' '.repeat(MORE.length)}${'\b'.repeat(MORE.length)}`);
      if (key === 'q') this.#unshown = [];
      this.#showPage();
    } else if (key === '\r' || key === '\n') {
      const command = this.#line.trim();
      if (command) this.#lines.push(command);
      this.#unshown = [...(command ? (ANSWERS[command] ?? UNKNOWN) : [])];
      this.#line = '';
      this.#print('\r\n');
      this.#showPage();
    } else if (key === '\x03' || key === '\x15') {
      this.#line = '';
      this.#print(`\r\n${this.#prompt}`);
    } else {
      this.#line += key;
      this.#print(key);
    }
  }

  #showPage(): void {
    for (const line of this.#unshown.splice(0, PAGE_LENGTH)) this.#print(`${line}\r\n`);
    this.#print(this.#unshown.length > 0 ? MORE : this.#prompt);
  }
}
