import { randomUUID } from 'node:crypto';
import { access } from 'node:fs/promises';
import type { SerialConnectionConfig, TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { SerialPort } from 'serialport';
import { statusLine } from '../terminal/statusLines.ts';
import type { TerminalBackend } from '../terminal/TerminalBackend.ts';

const DEFAULT_BREAK_MS = 500;
const DEVICE_CHECK_MS = 1000;

/** Modem-control lines that are switched on or off; the others stay as the system has them. */
export type SerialControlLines = Partial<Record<'cts' | 'dtr' | 'rts', boolean>>;

interface SerialSession {
  port: SerialPort;
  /** A port that has failed or closed stays known until its tab is killed. */
  state: 'live' | 'closed' | 'failed';
  controlLines: SerialControlLines;
  onData?: (data: string) => void;
  onExit?: (code: number, commandCode: number) => void;
}

/** Connects tabs to devices on serial lines. */
export class SerialBackend implements TerminalBackend {
  readonly #sessions = new Map<string, SerialSession>();
  /** By path, the ports of killed tabs: the system lets nobody else have one until it is closed. */
  readonly #closings = new Map<string, Promise<void>>();

  async spawn(config: TerminalConfig): Promise<string> {
    if (config.type !== 'serial') throw new Error('SerialBackend only supports serial connections');
    const Port = await loadSerialPort();
    await this.#closings.get(config.path);
    const port = openPort(Port, config);
    const session: SerialSession = { port, state: 'live', controlLines: {} };
    const id = `serial-${randomUUID()}`;
    this.#sessions.set(id, session);

    port.setEncoding('utf8');
    port.on('open', () => {
      followPromptly(port);
      closeWithDevice(port);
      const text = `Serial connection opened: ${config.path} @ ${config.baudRate} baud.`;
      session.onData?.(statusLine('success', text));
    });
    port.on('data', (text: string) => session.onData?.(text));
    // Some systems report a device that was pulled out as the end of its data.
    port.on('end', () => closePort(port));
    port.on('close', () => {
      if (session.state === 'live')
        session.onData?.(`\r\n${statusLine('failure', `Serial connection closed: ${config.path}.`)}`);
      end(session, 'closed', 0);
    });
    port.on('error', ({ message }) => {
      if (session.state === 'live') session.onData?.(statusLine('failure', `Serial error: ${message}`));
      end(session, 'failed', -1);
      closePort(port);
    });
    return id;
  }

  write(ptyId: string, data: string): void {
    this.#live(ptyId)?.port.write(data);
  }

  resize(): void {}

  kill(ptyId: string): void {
    const session = this.#sessions.get(ptyId);
    if (!session) return;
    this.#sessions.delete(ptyId);
    session.onData = undefined;
    end(session, 'closed', 0);
    this.#closings.set(session.port.path, closePort(session.port));
  }

  onData(ptyId: string, callback: (data: string) => void): void {
    const session = this.#live(ptyId);
    if (session) session.onData = callback;
  }

  onExit(ptyId: string, callback: (code: number, commandCode: number) => void): void {
    const session = this.#live(ptyId);
    if (session) session.onExit = callback;
  }

  setOutputPaused(ptyId: string, paused: boolean): void {
    const port = this.#sessions.get(ptyId)?.port;
    if (paused) port?.pause();
    else port?.resume();
  }

  getCwd(): undefined {}

  async getHomeDir(): Promise<undefined> {}

  getRemoteOs(): undefined {}

  async getSystemInfo(): Promise<undefined> {}

  getInitializationState(ptyId: string): 'ready' | 'failed' | undefined {
    const session = this.#sessions.get(ptyId);
    if (session?.state === 'failed') return 'failed';
    return session?.port.isOpen ? 'ready' : undefined;
  }

  /** Holds the line in the break condition for a while, which many devices take as a call for attention. */
  sendBreak(ptyId: string, durationMs = DEFAULT_BREAK_MS): boolean {
    const session = this.#live(ptyId);
    if (!session) return false;
    const { port, controlLines } = session;
    const report = (error: Error | null) => {
      if (error) session.onData?.(statusLine('failure', `Break failed: ${error.message}`));
    };
    port.set({ ...controlLines, brk: true }, (error) => {
      if (error) return report(error);
      setTimeout(() => port.set({ ...session.controlLines, brk: false }, report), durationMs);
    });
    return true;
  }

  setControlLines(ptyId: string, lines: SerialControlLines): boolean {
    const session = this.#live(ptyId);
    if (!session) return false;
    // The port sets every line on each call, so what was chosen before is repeated.
    Object.assign(session.controlLines, lines);
    session.port.set(session.controlLines, (error) => {
      if (error) session.onData?.(statusLine('failure', `set() failed: ${error.message}`));
    });
    return true;
  }

  #live(ptyId: string): SerialSession | undefined {
    const session = this.#sessions.get(ptyId);
    return session?.state === 'live' ? session : undefined;
  }
}

/** Loaded at the first serial tab, so that a host without the native module still serves the other tab kinds. */
async function loadSerialPort(): Promise<typeof SerialPort> {
  try {
    return (await import('serialport')).SerialPort;
  } catch (error) {
    throw new Error(
      'Serial port support requires the serialport, which is not installed. ' +
        'Install it in Tovrel to use serial console connections.',
      { cause: error },
    );
  }
}

function openPort(Port: typeof SerialPort, config: SerialConnectionConfig): SerialPort {
  const { path, baudRate, dataBits = 8, parity = 'none', stopBits = 1, flowControl } = config;
  const usesSoftware = flowControl === 'xon/xoff';
  return new Port({
    path,
    baudRate,
    dataBits,
    parity,
    stopBits,
    xon: usesSoftware,
    xoff: usesSoftware,
    rtscts: flowControl === 'rts/cts',
  });
}

/**
 * The native part of the library calls back without letting resolved promises go on, so in an idle process received
 * data would wait until something else happens.
 */
function followPromptly({ port: binding }: SerialPort): void {
  if (!binding || !('poller' in binding)) return;
  for (const event of ['readable', 'writable']) binding.poller.on(event, () => setImmediate(() => {}));
}

/**
 * Closes the port soon after its device has gone. The library misses that when it is just reading, and then reads
 * nothing over and over.
 */
function closeWithDevice(port: SerialPort): void {
  // Windows ports have no place among the files.
  if (process.platform === 'win32') return;
  const check = () => access(port.path).catch(() => closePort(port));
  const timer = setInterval(check, DEVICE_CHECK_MS).unref();
  port.on('close', () => clearInterval(timer));
}

/** Reports a session's end once, with the first reason. */
function end(session: SerialSession, state: 'closed' | 'failed', exitCode: number): void {
  if (session.state !== 'live') return;
  session.state = state;
  // A line knows nothing of how a command ends.
  session.onExit?.(exitCode, -1);
}

/** Resolves when the port is free. */
function closePort(port: SerialPort): Promise<void> {
  return new Promise((resolve) => {
    // A port that is still opening would stay open, and its device busy, after its tab is gone.
    if (port.opening) port.once('open', () => resolve(closePort(port))).once('error', () => resolve());
    // Only what is gone already cannot be closed.
    else if (port.isOpen) port.close(() => resolve());
    else resolve();
  });
}
