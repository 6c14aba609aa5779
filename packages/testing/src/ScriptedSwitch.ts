/** What a network device prints for a command. Longer than a page, it stops at ` --More-- ` until a key comes. */
const ANSWERS: Record<string, string[]> = {
  'show clock': ['12:00:00.123 UTC'],
  'show run': Array.from({ length: 50 }, (_, line) => `interface Vlan${line}`),
};
const PAGE_LENGTH = 23;
const MORE = ' --More-- ';

/** The far end of a serial line: a switch that has nothing to say until it is sent something. */
export class ScriptedSwitch {
  readonly #prompt: string;
  readonly #print: (text: string) => void;
  #line = '';
  #unshown: string[] = [];

  constructor(prompt: string, print: (text: string) => void) {
    this.#prompt = prompt;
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
      this.#unshown = [...(ANSWERS[this.#line] ?? [])];
      this.#line = '';
      this.#print('\r\n');
      this.#showPage();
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
