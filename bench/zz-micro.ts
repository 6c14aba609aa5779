/*
 * Measures how fast twenty bare headless terminals and twenty terminals of TerminalService take
 * the same log text. Both makers answer the same pair of feed and stop, so one loop in run can
 * drive either. That loop hands a chunk to each terminal in turn and then yields once to the event
 * loop, so that queued work gets a chance to run between chunks. The last lines print three pairs
 * of figures, each the best of four rounds.
 */
import { TerminalService } from '@tovrel/backend/services/TerminalService.ts';
import { ScriptedBackend } from '@tovrel/backend/services/terminal/ScriptedBackend.fixture.ts';
import { setImmediate as turn } from 'node:timers/promises';
import xterm from '@xterm/headless';
const lines = Array.from({ length: 20_000 }, (_, index) => { const level = index % 7 === 0 ? '\x1b[33mWARN\x1b[0m' : '\x1b[32mINFO\x1b[0m'; return `2031-04-05T06:07:08.${String(index % 1000).padStart(3, '0')}Z ${level} request ${index} took ${index % 251} ms`; });
const text = Buffer.from(lines.join('\r\n') + '\r\n');
/**
 * The text is plain ASCII, so a cut at any byte splits no character, though it may split a line or
 * a colour sequence.
 */
const chunks = () => { const out: string[] = []; for (let i = 0; i < text.length; i += 4095) out.push(text.toString('utf8', i, i + 4095)); return out; };
const TABS = 20;
const bare = async () => {
  const ts = Array.from({ length: TABS }, () => new xterm.Terminal({ cols: 120, rows: 32, scrollback: 5000, allowProposedApi: true }));
  return { feed: (i: number, c: string, done: () => void) => { ts[i]!.input('', true); ts[i]!.write(c, done); }, stop: () => { for (const t of ts) t.dispose(); } };
};
const service = async () => {
  const b = new ScriptedBackend(); const s = new TerminalService({ backends: { local: b } }); let n = 0; s.setRawEventPublisher((c, d: any) => { n += d.data?.length ?? 0; });
  for (let i = 0; i < TABS; i++) await s.createTerminal({ type: 'local', id: 't' + i, title: 't', cols: 120, rows: 32 });
  for (let i = 0; i < TABS; i++) await s.runCommandNoWait('t' + i, 'x');
  return { feed: (i: number, c: string, done: () => void) => { b.sessions[i]!.print(c); done(); }, stop: () => { for (let i = 0; i < TABS; i++) s.kill('t' + i); } };
};
const run = async (make: typeof bare) => {
  const { feed, stop } = await make(); let mb = 0; let best = 0;
  for (let round = 0; round < 4; round++) {
    const t = process.cpuUsage(), w = performance.now(); mb = 0;
    for (let k = 0; k < 3; k++) for (const c of chunks()) { for (let i = 0; i < TABS; i++) { feed(i, c, () => {}); mb += c.length; } await turn(); }
    // Characters per millisecond divided by a thousand are millions of characters a second:
    // 6,000,000 characters in 500 ms give 12.
    best = Math.max(best, mb / 1e3 / (performance.now() - w));
  }
  stop(); return best;
};
for (let i = 0; i < 3; i++) console.log('bare', (await run(bare)).toFixed(1), 'service', (await run(service)).toFixed(1));
process.exit(0);
