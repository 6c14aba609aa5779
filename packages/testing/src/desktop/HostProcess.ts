import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { HOST_FLAGS } from '../hostFlags.ts';
import { type DesktopHome, REPOSITORY } from './DesktopHome.ts';
import { waitFor } from './waitFor.ts';

export const HOST_MAIN = join(REPOSITORY, 'apps/desktop/host/main.ts');

let built: Promise<unknown> | undefined;

/** Resolves when the pages are built from their present sources; test files that ask at once share one build. */
export function buildPages(): Promise<unknown> {
  built ??= promisify(execFile)(process.execPath, [join(REPOSITORY, 'scripts/buildPages.mjs')]);
  return built;
}

export interface HostProcessOptions {
  env?: NodeJS.ProcessEnv;
  /** The arguments of Node.js, when they are more than the host's own program. */
  command?: string[];
}

/** One life of a desktop host, as a process of its own. */
export class HostProcess {
  /** The exit code, or null when a signal ended it. */
  readonly exited: Promise<number | null>;
  readonly #child: ChildProcess;
  readonly #portFile: string;
  #output = '';

  constructor(home: DesktopHome, { env, command = [HOST_MAIN] }: HostProcessOptions = {}) {
    this.#portFile = join(home.userDataDir, 'browser/DevToolsActivePort');
    rmSync(this.#portFile, { force: true });
    this.#child = spawn(process.execPath, [...HOST_FLAGS, ...command], {
      cwd: home.path,
      env: { ...home.environment, ...env },
    });
    this.exited = new Promise((resolve) => this.#child.once('exit', resolve));
    for (const stream of [this.#child.stdout, this.#child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.#output += text;
      });
    }
  }

  get pid(): number {
    return this.#child.pid!;
  }

  /** Everything that it has printed. */
  get output(): string {
    return this.#output;
  }

  /** Like `waitFor`, but fails at once when the host has ended. */
  waitFor<T>(what: string, look: () => T | Promise<T>) {
    return waitFor(what, () => {
      const end = this.#child.exitCode ?? this.#child.signalCode;
      if (end !== null) throw new Error(`The host has ended (${end}) before ${what}:\n${this.#output}`);
      return look();
    });
  }

  /** Where its browser takes a test's commands. */
  async browserAddress(): Promise<string> {
    const [, port, path] = await this.waitFor(
      'its browser had started',
      () => existsSync(this.#portFile) && /^(\d+)\n(\S+)/.exec(readFileSync(this.#portFile, 'utf8')),
    );
    return `ws://127.0.0.1:${port}${path}`;
  }

  stop(signal: NodeJS.Signals): Promise<number | null> {
    this.#child.kill(signal);
    return this.exited;
  }
}
