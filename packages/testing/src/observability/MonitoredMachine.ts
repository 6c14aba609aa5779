import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { promisify } from 'node:util';
import type { MonitoredTerminals } from '@tovrel/backend/services/monitor/MonitoredTerminals.ts';
import type { ExecOnSessionResult } from '@tovrel/backend/services/terminal/TerminalBackend.ts';
import { getTerminalConnectionCapabilities } from '@tovrel/shared/terminals/terminalConnections.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { temporaryDirectory } from '../temporaryDirectory.ts';

type Exec = MonitoredTerminals['execOnTerminal'];

/** Tabs that all reach one machine, which answers commands as the test says. */
export class MonitoredMachine implements MonitoredTerminals {
  readonly #tabs = new Map<string, TerminalRecord>();
  readonly execOnTerminal: Exec;
  identity: string | null = 'ssh://ops@example.org:22';

  constructor(execOnTerminal: Exec) {
    this.execOnTerminal = execOnTerminal;
  }

  openTab(id: string, more: Partial<TerminalRecord> = {}): TerminalRecord {
    const type = more.type ?? 'ssh';
    const record: TerminalRecord = {
      id,
      ptyId: id,
      title: id,
      cols: 80,
      rows: 24,
      type,
      capabilities: getTerminalConnectionCapabilities(type),
      isInitializing: false,
      runtimeState: 'ready',
      ...more,
    };
    this.#tabs.set(id, record);
    return record;
  }

  closeTab(id: string): void {
    this.#tabs.delete(id);
  }

  getTerminalById(id: string): TerminalRecord | undefined {
    return this.#tabs.get(id);
  }

  getMonitorIdentity(id: string): string | null {
    if (!this.#tabs.has(id)) throw new Error(`Terminal ${id} not found`);
    return this.identity;
  }
}

/** What a machine's monitor command would print if these were the outputs of its sections. */
export function sectionsOutput(sections: Readonly<Record<string, string>>): ExecOnSessionResult {
  const texts = Object.entries(sections).map(
    ([name, text]) => `__KORVASH_MONITOR_SECTION__::${name}\n${text}\n`,
  );
  return { stdout: texts.join(''), stderr: '' };
}

/** Runs commands in the real shell, where the given shell scripts stand in for the machine's tools. */
export function shellWithTools(t: TestContext, tools: Readonly<Record<string, string>>): Exec {
  const directory = temporaryDirectory(t);
  for (const [name, script] of Object.entries(tools)) {
    writeFileSync(join(directory, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  const env = { ...process.env, PATH: `${directory}:${process.env.PATH}` };
  return (_terminalId, command, _limitMs, { stdin } = {}) => {
    const running = promisify(execFile)('/bin/sh', ['-c', command], { env });
    running.child.stdin?.end(stdin);
    return running;
  };
}
