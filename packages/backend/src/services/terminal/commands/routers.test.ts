import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { lacksRouter, type Router, startRouter } from '@tovrel/testing/network/startRouter.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const TAB = { id: 'tab', title: 'tab', cols: 80, rows: 24 };

type Service = ReturnType<typeof createTerminalService>;

/** Each leads to the router's prompt. */
const WAYS: Record<string, (t: TestContext, service: Service, router: Router) => Promise<void>> = {
  'by SSH, with what the form has by default': async (t, service, { shell }) => {
    const { host, port, password, close } = await startSshServer({ users: { alice: shell } });
    t.after(close);
    const login = { host, port, password, username: 'alice', authMethod: 'password' } as const;
    await open(t, service, { ...TAB, type: 'ssh', ...login });
  },
  'by telnet from a local tab': async (t, service, { shell }) => {
    const port = await findFreePort();
    const address = `TCP-LISTEN:${port},bind=127.0.0.1,reuseaddr,fork`;
    start(t, 'socat', [address, `EXEC:telnetd -h -E ${shell},nofork`]);
    await open(t, service, { ...TAB, type: 'local', shell: '/bin/bash' });
    await service.runCommandAndWait(
      'tab',
      `until (: </dev/tcp/127.0.0.1/${port}); do sleep 0.1; done 2>/dev/null`,
    );
    service.write('tab', `telnet 127.0.0.1 ${port}\r`);
  },
  'over a serial line with a getty': async (t, service, { shell }) => {
    const path = join(temporaryDirectory(t), 'line');
    const getty = `agetty --noissue --login-program ${shell} - vt100`;
    start(t, 'socat', [`PTY,link=${path},rawer`, `EXEC:${getty},pty,setsid,ctty,stderr`]);
    await until(() => existsSync(path));
    await open(t, service, { ...TAB, type: 'serial', path, baudRate: 9600 });
    service.write('tab', '\r');
    await until(() => /login:\s*$/.test(service.getRecentOutput('tab')));
    await assert.rejects(service.runCommandAndWait('tab', 'show version'), /does not ask for a command/);
    service.write('tab', 'admin\r');
  },
};

function start(t: TestContext, program: string, args: string[]): void {
  const child = spawn(program, args, { stdio: 'ignore' });
  t.after(() => child.kill());
}

async function open(t: TestContext, service: Service, config: TerminalConfig): Promise<void> {
  t.after(() => service.kill('tab'));
  await service.createTerminal(config);
  await until(() => service.getTerminalById('tab')?.runtimeState === 'ready');
}

for (const [way, reach] of Object.entries(WAYS)) {
  test(`a router is reached ${way}, answers, and stores what it is told`, {
    skip: lacksRouter || (way.includes('telnet') && lacks('telnetd')),
  }, async (t) => {
    const router = await startRouter(t);
    const service = createTerminalService();
    service.setRawEventPublisher(() => {});
    await reach(t, service, router);
    await until(() => /^\w+#\s*$/m.test(service.getRecentOutput('tab')));
    const run = async (command: string) => (await service.runCommandAndWait('tab', command)).stdoutDelta;

    assert.equal(await run('show running-config'), router.runningConfig().replaceAll('\r', '').trim());
    await run("configure\ninterface lo\ndescription Joe's uplink # 3 !!\nend");
    assert.match(router.runningConfig(), /^ description Joe's uplink # 3 !!$/m);
    assert.match(await run('show interface | include (Flags|Link) '), /Link ups/);
    assert.match(await run('show clock | nonsense'), /^% Unknown/);
  });
}

test('the client of a routing daemon answers, although it prompts before that', {
  skip: lacks('birdc') || lacksRouter,
}, async (t) => {
  const directory = temporaryDirectory(t);
  const [config, socket] = [join(directory, 'bird.conf'), join(directory, 'bird.ctl')];
  writeFileSync(config, 'router id 10.0.0.1;\nprotocol device {}\n');
  start(t, 'unshare', ['-n', 'bird', '-f', '-c', config, '-s', socket]);
  await until(() => existsSync(socket));
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  await open(t, service, { ...TAB, type: 'local', shell: '/bin/bash' });
  await service.runCommandAndWait(
    'tab',
    `until birdc -s ${socket} show status; do sleep 0.1; done >/dev/null`,
  );
  service.write('tab', `birdc -s ${socket}\r`);
  await until(() => /^bird>\s*$/m.test(service.getRecentOutput('tab')));
  for (let round = 0; round < 3; round++) {
    const { stdoutDelta } = await service.runCommandAndWait('tab', 'show status');
    assert.match(stdoutDelta, /^BIRD .*\nRouter ID is 10\.0\.0\.1\n(.*\n)+Daemon is up and running$/);
  }
});
