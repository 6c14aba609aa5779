/*
 * Serves an empty page from a loopback port, opens it in Chromium and returns the page with a
 * handle to its xterm.js terminal. Each WebSocket connection gets a bash of its own: output goes
 * to the page as text, while typed input comes back as JSON strings and receipts for parsed output
 * as JSON numbers. Those receipts drive the flow control that pauses and resumes the shell. The
 * caller's disposable stack owns both the browser and the server.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { spawn } from '@lydell/node-pty';
import type { ITerminalOptions, Terminal } from '@xterm/xterm';
import { chromium, type JSHandle, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowsers } from '../apps/desktop/host/shell/chromium/findBrowsers.ts';

/** The emulator refuses to queue without end, so the shell is paused while so much is unparsed. */
const PAUSE_ABOVE = 1_000_000;
/**
 * Must not exceed half of PAUSE_ABOVE: the page can hold back up to 99,999 parsed characters
 * without a receipt, and a paused shell resumes only once fewer than 500,000 are outstanding.
 */
const RECEIPT_STEP = 100_000;

const packageFile = (name: string) => readFileSync(new URL(import.meta.resolve(name)));

const FILES: Record<string, string | Buffer> = {
  '/': `<!doctype html><link rel="stylesheet" href="/xterm.css"><script src="/xterm.js"></script>
    <style>@font-face { font-weight: 500; font-family: "JetBrains Mono"; src: url(/font) }</style><body>`,
  '/xterm.js': packageFile('@xterm/xterm/lib/xterm.js'),
  '/xterm.css': packageFile('@xterm/xterm/css/xterm.css'),
  '/font': packageFile('@fontsource/jetbrains-mono/files/jetbrains-mono-latin-500-normal.woff2'),
};

/** The floor of a window's terminal: the same emulator on an empty page, wired straight to a pseudo-terminal. */
export async function openBareTerminal(
  resources: AsyncDisposableStack,
  options: ITerminalOptions & { cols: number; rows: number },
): Promise<{ page: Page; term: JSHandle<Terminal> }> {
  const server = createServer((request, response) => response.end(FILES[request.url ?? '']));
  new WebSocketServer({ server }).on('connection', (socket) => {
    const shell = spawn('bash', ['--norc'], {
      cols: options.cols,
      rows: options.rows,
      name: 'xterm-256color',
    });
    let unparsed = 0;
    shell.onData((data) => {
      socket.send(data);
      unparsed += data.length;
      if (unparsed > PAUSE_ABOVE) shell.pause();
    });
    socket.on('message', (message) => {
      const input: string | number = JSON.parse(String(message));
      if (typeof input === 'string') return shell.write(input);
      unparsed -= input;
      if (unparsed < PAUSE_ABOVE / 2) shell.resume();
    });
    socket.on('close', () => shell.kill('SIGKILL'));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The stack disposes in reverse order, so the browser, which is added next, closes before the
  // server does.
  resources.defer(() => void server.close());
  const browser = resources.use(await chromium.launch({ executablePath: findBrowsers()[0] }));
  const page = await browser.newPage({ viewport: { width: 1720, height: 880 } });
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  const term = await page.evaluateHandle(
    async ({ options, step }) => {
      // Nothing on the page uses the font yet, so without this the terminal would measure its
      // character cells with a fallback font.
      await document.fonts.load('1em "JetBrains Mono"');
      const term = new (globalThis as unknown as { Terminal: typeof Terminal }).Terminal(options);
      term.open(document.body);
      const socket = new WebSocket('/');
      let parsed = 0;
      socket.onmessage = ({ data }) =>
        term.write(data, () => {
          parsed += data.length;
          if (parsed < step) return;
          socket.send(JSON.stringify(parsed));
          parsed = 0;
        });
      term.onData((data) => socket.send(JSON.stringify(data)));
      // Resolves once the first output of the shell has been parsed, so the caller gets a terminal
      // whose connection already works.
      await new Promise((resolve) => term.onWriteParsed(resolve));
      return term;
    },
    { options, step: RECEIPT_STEP },
  );
  return { page, term };
}
