import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { quotePosixWord } from '@tovrel/backend/util/text/quotePosixWord.ts';
import { removeDirectory } from '../removeDirectory.ts';
import { SCREEN } from './VirtualDisplay.ts';

export const REPOSITORY = join(import.meta.dirname, '../../../..');
export const BACKEND_SETTINGS_FILE = 'korvash-backend-settings.json';
export const UI_SETTINGS_FILE = 'korvash-ui-settings.json';

/** A user's home of a test's own, in which the programs that a host calls upon are stand-ins. */
export class DesktopHome {
  readonly path = mkdtempSync(join(tmpdir(), 'tovrel-'));
  readonly userDataDir = join(this.path, '.config/Tovrel');
  readonly #programs = join(this.path, '.programs');
  readonly #display: string | undefined;

  /** Without a display the browser runs headless. */
  constructor(display?: string) {
    this.#display = display;
    mkdirSync(this.userDataDir, { recursive: true });
    mkdirSync(this.#programs);
    const headless = display ? '' : `--headless=new --screen-info={${SCREEN.width}x${SCREEN.height}}`;
    // The port is the tests' only door, and the product knows nothing of it.
    this.install(
      'browser',
      `exec chromium --remote-debugging-port=0 --disable-gpu --disable-dev-shm-usage ${headless} "$@"`,
    );
    this.install('xdg-open', `printf '%s\\n' "$1" >> ${quotePosixWord(join(this.#programs, 'opened'))}`);
  }

  get environment(): NodeJS.ProcessEnv {
    return {
      PATH: this.#programs + delimiter + process.env.PATH,
      HOME: this.path,
      TMPDIR: tmpdir(),
      SHELL: '/bin/bash',
      LANG: 'C.UTF-8',
      DISPLAY: this.#display,
      TOVREL_BROWSER: join(this.#programs, 'browser'),
    };
  }

  /** Puts a shell script first on the host's search path. */
  install(name: string, script: string): void {
    writeFileSync(join(this.#programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }

  /** The paths and addresses that were handed to the system, oldest first. */
  opened(): string[] {
    const path = join(this.#programs, 'opened');
    return existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
  }

  /** Writes a file of the user-data directory: a text as it is, anything else as JSON. */
  write(name: string, content: unknown): void {
    const path = join(this.userDataDir, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  }

  read(name: string): string {
    return readFileSync(join(this.userDataDir, name), 'utf8');
  }

  /** The files of the user-data directory in which a text stands in clear. Ask when the host has stopped. */
  filesWith(text: string): string[] {
    return readdirSync(this.userDataDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((path) => readFileSync(path).includes(text));
  }

  remove(): Promise<void> {
    return removeDirectory(this.path);
  }
}
