/** What a network device prints for a command. Longer than a page, it stops until a key comes. */
const ANSWERS: Record<string, string[]> = {
  'show clock': ['12:00:00.123 UTC'],
  'show run': Array.from({ length: 50 }, (_, line) => `interface Vlan${line}`),
  'show run | include (Vlan1|Vlan2)': ['interface Vlan1', 'interface Vlan2'],
  "description Joe's uplink": [],
  end: [],
};
const UNKNOWN = ['          ^', "% Invalid input detected at '^' marker.", ''];
const PAGE_LENGTH = 23;

/** What it asks before it does as it is told. */
const QUESTIONS: Record<string, string> = {
  reload: 'Proceed with reload? [confirm]',
  enable: 'Password: ',
  'copy running-config startup-config': 'Destination filename [startup-config]? ',
};
/** What it logs behind the prompt, which it does not show again. */
const MESSAGES: Record<string, string> = {
  end: '*Mar  1 00:05:01.003: %SYS-5-CONFIG_I: Configured from console by console',
};

export interface SwitchHabits {
  prompt: string;
  /** What stands below a page, as ` --More-- `. */
  pager?: string;
}

/** A switch at its command line, which has nothing to say until it is sent something. */
export class ScriptedSwitch {
  /** All lines that it has been sent. */
  readonly lines: string[] = [];
  readonly #prompt: string;
  readonly #pager: string;
  readonly #print: (text: string) => void;
  #line = '';
  #unshown: string[] = [];
  #isAsking = false;

  constructor({ prompt, pager = ' --More-- ' }: SwitchHabits, print: (text: string) => void) {
    this.#prompt = prompt;
    this.#pager = pager;
    this.#print = print;
  }

  write(keys: string): void {
    for (const key of keys) this.#press(key);
  }

  #press(key: string): void {
    if (this.#unshown.length > 0) {
      this.#print('\r\x1b[K');
      if (key === 'q') this.#unshown = [];
      this.#showPage();
    } else if (this.#isAsking) {
      this.#isAsking = false;
      this.#print(`\r\n${this.#prompt}`);
    } else if (key === '\r' || key === '\n') {
      const command = this.#line.trim();
      this.#line = '';
      this.#print('\r\n');
      this.#run(command);
    } else if (key === '\x03' || key === '\x15') {
      this.#line = '';
      this.#print(`\r\n${this.#prompt}`);
    } else {
      this.#line += key;
      this.#print(key);
    }
  }

  #run(command: string): void {
    if (command) this.lines.push(command);
    const question = QUESTIONS[command];
    if (question) {
      this.#isAsking = true;
      this.#print(question);
      return;
    }
    this.#unshown = [...(command ? (ANSWERS[command] ?? UNKNOWN) : [])];
    this.#showPage();
    const message = MESSAGES[command];
    if (message) this.#print(`\r\n${message}\r\n`);
  }

  #showPage(): void {
    for (const line of this.#unshown.splice(0, PAGE_LENGTH)) this.#print(`${line}\r\n`);
    this.#print(this.#unshown.length > 0 ? this.#pager : this.#prompt);
  }
}
