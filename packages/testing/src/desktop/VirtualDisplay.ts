import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { requirePrograms } from '../lacks.ts';
import { waitFor } from './waitFor.ts';

export const SCREEN = { width: 1920, height: 1080 };

/** The program ends when its input does, and so with the test however that ends. */
const UNTIL_INPUT_ENDS = ['-c', '"$@" & read _; kill $!; wait', 'sh'];

/** For test files that open one. */
export const requireDisplay = () => requirePrograms('Xvfb', 'openbox', 'setxkbmap', 'xdotool');

/** An X display of a test's own, with a window manager. */
export class VirtualDisplay {
  /** The value for DISPLAY. */
  readonly name: string;
  readonly #programs: ChildProcess[];

  static async start(): Promise<VirtualDisplay> {
    const xvfb = [
      'Xvfb',
      '-displayfd',
      '1',
      '-noreset',
      '-screen',
      '0',
      `${SCREEN.width}x${SCREEN.height}x24`,
    ];
    const server = spawn('sh', [...UNTIL_INPUT_ENDS, ...xvfb], { stdio: ['pipe', 'pipe', 'ignore'] });
    const [number] = await once(server.stdout, 'data');
    const display = new VirtualDisplay(`:${String(number).trim()}`, server);
    await waitFor('the window manager', () => display.xdotool('get_num_desktops').catch(() => ''));
    return display;
  }

  private constructor(name: string, server: ChildProcess) {
    this.name = name;
    const env = { ...process.env, DISPLAY: name };
    this.#programs = [
      spawn('sh', [...UNTIL_INPUT_ENDS, 'openbox'], { env, stdio: ['pipe', 'ignore', 'ignore'] }),
      server,
    ];
  }

  /** Real keys, pointer moves and questions to the window manager; answers what it prints. */
  xdotool(...args: (string | number)[]): Promise<string> {
    return this.#run('xdotool', args.map(String));
  }

  /** What a window tells the window manager and panels under a name such as "WM_CLASS". */
  readProperty(window: string, name: string): Promise<string> {
    return this.#run('xprop', ['-id', window, name]);
  }

  /** Gives the display a keyboard by the name of its layout, such as "ru". */
  async useKeyboard(layout: string): Promise<void> {
    await this.#run('setxkbmap', [layout]);
  }

  async #run(program: string, args: string[]): Promise<string> {
    const env = { ...process.env, DISPLAY: this.name };
    const { stdout } = await promisify(execFile)(program, args, { env });
    return stdout.trim();
  }

  close(): void {
    for (const program of this.#programs) program.stdin?.end();
  }
}
