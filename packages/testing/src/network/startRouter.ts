import { execFileSync, spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { lacks } from '../lacks.ts';
import { until } from '../openShellTab.ts';
import { temporaryDirectory } from '../temporaryDirectory.ts';

/** Why a test that needs a router is skipped, if it is. */
export const lacksRouter =
  lacks('vtysh') || (process.getuid?.() !== 0 && 'Only root can give the router a network of its own.');

export interface Router {
  /** The program that its accounts have for a shell. */
  shell: string;
  runningConfig(): string;
}

/** A real router in a network of its own: FRR, whose command line many devices have. */
export async function startRouter(t: TestContext): Promise<Router> {
  const directory = temporaryDirectory(t);
  const file = (name: string) => join(directory, name);
  writeFileSync(file('zebra.conf'), '');
  writeFileSync(file('vtysh.conf'), '');
  const options = ['--vty_socket', directory, '--config_dir', directory];
  const shell = file('shell');
  writeFileSync(shell, `#!/bin/sh\nexec vtysh ${options.join(' ')} "$@"\n`, { mode: 0o755 });
  execFileSync('chown', ['-R', 'frr:frr', directory]);
  const places = [
    '--vty_socket',
    directory,
    '-z',
    file('zserv'),
    '-i',
    file('pid'),
    '-f',
    file('zebra.conf'),
  ];
  const zebra = spawn('unshare', ['-n', '/usr/lib/frr/zebra', '-P', '0', ...places], { stdio: 'ignore' });
  t.after(() => zebra.kill());
  await until(() => existsSync(file('zebra.vty')));
  return {
    shell,
    runningConfig: () =>
      execFileSync('vtysh', [...options, '-c', 'show running-config'], { encoding: 'utf8' }),
  };
}
