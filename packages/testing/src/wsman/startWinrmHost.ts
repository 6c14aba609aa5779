import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { TestContext } from 'node:test';

/** What everybody may do on the host: as Windows is installed, or also log in with Basic and send plain text. */
type Admits = 'as installed' | 'basic too';

export interface WinrmHost {
  host: string;
  port: number;
  username: string;
  password: string;
}

/** A Windows host's WinRM service with the real PowerShell behind it; it ends with the test. */
export async function startWinrmHost(t: TestContext, admits: Admits = 'as installed'): Promise<WinrmHost> {
  const options = admits === 'as installed' ? [] : ['--basic'];
  const host = spawn('winrm-host', ['0', ...options], { stdio: ['ignore', 'pipe', 'ignore'] });
  t.after(async () => {
    // It ends its PowerShells before itself.
    if (host.kill('SIGINT')) await once(host, 'exit');
  });
  const [line] = await once(createInterface(host.stdout), 'line');
  const port = Number(/:(\d+)$/.exec(line)?.[1]);
  return { host: '127.0.0.1', port, username: 'CORP\\alice', password: 'sesame' };
}
