import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openShellTab, until } from '@tovrel/testing/openShellTab.ts';
import { runFleetCommand } from '../fleetTools.ts';
import { runCommand, writeStdin } from '../terminalTools.ts';

test('a shell that has taken the place of another one runs no command before the chat knows that', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
  assert.doesNotMatch(await run('cd /; export LOST=1; echo first'), /new shell/);
  terminalService.write(tab.id, 'exit\r');
  await until(() => terminalService.getCommandPlace(tab.id)!.session === 2);
  let hasUsedTab = false;
  const { context: other } = createToolContext(terminalService, {
    sessionId: 'new',
    hasUsedTab: () => hasUsedTab,
  });
  const ask = () => runCommand({ tabIdOrName: 'Local', command: 'true' }, other);
  assert.doesNotMatch(await ask(), /new shell/);
  hasUsedTab = true;
  assert.doesNotMatch(await ask(), /new shell/);
  terminalService.write(tab.id, 'cd /tmp\r');
  await until(() => terminalService.getCwd(tab.id) === '/tmp');
  terminalService.userWritesToChat(context.sessionId);
  const command = 'cd /usr; echo "lost: $LOST"';
  assert.match(await run(command), /new shell.* stands in \/tmp, .* Nothing was run/);
  assert.equal(terminalService.getCwd(tab.id), '/tmp');
  assert.match(await run(command), /^lost:$/m);
});

test('a chat knows of no tab that the shell of an earlier run of the program is gone', async (t) => {
  const config = { type: 'local', id: 'tab', title: 'Local', cols: 80, rows: 24, cwd: '/tmp' } as const;
  const terminalService = createTerminalService({
    terminalStateStore: { load: () => [{ id: 'tab', config }], save() {} },
  });
  terminalService.setRawEventPublisher(() => {});
  t.after(() => terminalService.kill('tab'));
  await terminalService.restorePersistedTerminals();
  for (const [hasUsedTab, answer] of [
    [false, /finished/],
    [true, /new shell.* Nothing was run/],
    [true, /finished/],
  ] as const) {
    const sessionId = String(hasUsedTab);
    const { context } = createToolContext(terminalService, { sessionId, hasUsedTab: () => hasUsedTab });
    terminalService.userWritesToChat(sessionId);
    assert.match(await runCommand({ tabIdOrName: 'Local', command: 'echo "$BUILD"' }, context), answer);
  }
});

test('a command runs where the last one of its chat has ended, or not at all', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  let dropped = 0;
  const { context } = createToolContext(terminalService, { dropFurtherCalls: () => dropped++ });
  const [old, work] = [join(directory, 'old'), join(directory, 'work')];
  mkdirSync(work);
  const tabIdOrName = 'Local';
  const goUp = async () => {
    const { sentLines } = terminalService.getCommandPlace(tab.id)!;
    terminalService.write(tab.id, 'cd ..\r');
    await until(() => terminalService.getCwd(tab.id) === directory);
    assert.equal(terminalService.getCommandPlace(tab.id)!.sentLines, sentLines + 1);
  };
  const ways = {
    exec_command: () => runCommand({ tabIdOrName, command: 'rm old' }, context),
    run_fleet_command: () => runFleetCommand({ targets: [tabIdOrName], command: 'rm old' }, context),
    write_stdin: () => writeStdin({ tabIdOrName, sequence: ['rm old\r'] }, context),
  };
  const moves = {
    'its user has gone there': goUp,
    'its user has typed that ahead': async () => {
      const begun = join(work, 'begun');
      rmSync(begun, { force: true });
      const sleeping = runCommand({ tabIdOrName, command: 'touch begun; sleep 0.5' }, context);
      await until(() => existsSync(begun));
      await goUp();
      await sleeping;
    },
    'its user has typed that just as a command began': async () => {
      const sleeping = runCommand({ tabIdOrName, command: 'sleep 0.2' }, context);
      await until(() => terminalService.getCommandPlace(tab.id)!.shell !== 'own');
      await goUp();
      await sleeping;
    },
    'another chat has gone there': async () => {
      const { context: other } = createToolContext(terminalService, { sessionId: randomUUID() });
      await runCommand({ tabIdOrName, command: 'cd ..' }, other);
    },
  };
  for (const [how, move] of Object.entries(moves)) {
    for (const [tool, remove] of Object.entries(ways)) {
      writeFileSync(old, '');
      await runCommand({ tabIdOrName, command: `cd ${work}` }, context);
      await move();
      dropped = 0;
      assert.match(await remove(), new RegExp(`would run on Local, in ${directory}\\. Nothing was run`));
      assert.ok(existsSync(old), `${tool}: ${how}`);
      assert.equal(dropped, 1, 'further calls of the same answer were meant for the other place');
      await remove();
      await until(() => !existsSync(old));
    }
  }

  writeFileSync(old, '');
  await runCommand({ tabIdOrName, command: `cd ${work}` }, context);
  await goUp();
  terminalService.userWritesToChat(context.sessionId);
  await ways.exec_command();
  assert.ok(!existsSync(old), 'the user has gone there before they wrote');
});

const HOST_OPTIONS = '-o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null';

/** Two machines, and what somebody does in a tab to come to them. */
async function openWays(t: TestContext, prompts = ['jump$ ', 'db$ ']) {
  const { terminalService, tab, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const servers = await Promise.all(
    prompts.map(async (prompt) => {
      const server = await startSshServer();
      t.after(() => server.close());
      appendFileSync(
        join(server.homeOf('alice'), '.bashrc'),
        `PS1='${prompt}'; echo "port ${server.port}"\n`,
      );
      return server;
    }),
  );
  const logins = servers.map(
    ({ host, port, keyPath }) => `ssh ${HOST_OPTIONS} -p ${port} -i ${keyPath} alice@${host}`,
  );
  const homes = servers.map((server) => server.homeOf('alice'));
  const type = (line: string) => terminalService.write(tab.id, `${line}\r`);
  const logIn = async (index: number, directory = '.') => {
    type(`clear; cd ${directory} && ${logins[index]}`);
    const shown = new RegExp(`^port ${servers[index]!.port}\\n.*\\$$`, 'm');
    await until(() => shown.test(terminalService.getRecentOutput(tab.id).trimEnd()));
  };
  const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
  const write = () => terminalService.userWritesToChat(context.sessionId);
  return { terminalService, tab, records, servers, logins, homes, directory, type, logIn, run, write };
}

for (const [isReached, isBehindOther] of [
  [false, false],
  [true, false],
  [true, true],
]) {
  const place = isBehindOther ? 'behind another one' : 'from here';
  const end = isReached ? 'runs there' : 'does not run where its login fails';
  test(`a command that waits for a machine ${end}, ${place}`, async (t) => {
    const { records, logins, homes, directory, type, logIn, run, write } = await openWays(t);
    if (isBehindOther) await logIn(0);
    const go = join(directory, 'go');
    const way = isReached ? `exec ${logins[1]!.replace('ssh', 'ssh -W %h:%p')}` : 'exit 1';
    type(`clear; ${logins[1]} -o ProxyCommand='sh -c "until [ -e ${go} ]; do sleep 0.05; done; ${way}"'`);
    write();
    const answer = run('touch ran');
    await records.until(({ events }) => events.some(({ type }) => type === 'command_started'));
    writeFileSync(go, '');
    assert.match(await answer, isReached ? /finished/ : /a connection has ended.* Nothing was run/);
    const ranAt = [directory, ...homes].filter((home) => existsSync(join(home, 'ran')));
    assert.deepEqual(ranAt, isReached ? [homes[1]] : []);
    if (!isReached) assert.match(await run('pwd'), new RegExp(`^${directory}$`, 'm'));
  });
}

test('a command runs that has waited for what leads nowhere', async (t) => {
  const { terminalService, tab, records, logins, type, run, write } = await openWays(t, ['jump$ ']);
  for (const [at, line] of [`${logins[0]} -N`, 'bash -c "$(echo sleep 60)"'].entries()) {
    type(line);
    await until(async () => /ssh|sleep/.test((await terminalService.getKeyHolder(tab.id))?.program ?? ''));
    write();
    const answer = run('echo "he"re');
    await records.until(
      ({ events }) => events.filter(({ type }) => type === 'command_started').length === at + 1,
    );
    terminalService.write(tab.id, '\x03');
    assert.match(await answer, /^here$/m);
  }
});

test('a chat works on in a shell behind another one, whatever changes in its prompt', async (t) => {
  const { logIn, type, run, write } = await openWays(t, ['jump:\\w$ ']);
  await logIn(0);
  for (const shell of [undefined, "PS1='# '; bash"]) {
    if (shell) type(shell);
    write();
    for (const command of ['true', 'cd /tmp && which bash', 'cd', 'printf unended', 'true'])
      assert.match(await run(command), /finished/, command);
  }
});

for (const [end, prompts] of [
  ['breaks', ['same$ ', 'same$ ']],
  ['exit 3', ['jump$ ', 'db$ ']],
  ['its user leaves', ['web01:\\w$ ', 'web02:\\w$ ']],
] as const) {
  test(`a command meant for a machine behind another one does not run on that: ${end}`, async (t) => {
    const { terminalService, tab, servers, homes, type, logIn, run, write } = await openWays(t, [...prompts]);
    const work = join(homes[0]!, 'work');
    mkdirSync(work);
    await logIn(0);
    await logIn(1, work);
    write();
    assert.match(await run('pwd'), new RegExp(`^${homes[1]}$`, 'm'));
    if (end === 'breaks') await servers[1]!.crash();
    else if (end === 'exit 3') await run(end);
    else type('exit');
    await until(() => /closed\.\s+\S+\$$/.test(terminalService.getRecentOutput(tab.id).trimEnd()));
    assert.match(await run('touch ran'), /a connection has ended.* Nothing was run/);
    assert.match(await run('pwd'), new RegExp(`^${work}$`, 'm'));
    assert.ok(!existsSync(join(work, 'ran')));
  });
}

test('a chat is told when its script has ended a shell that says nothing of it, as one of another user', async (t) => {
  const { terminalService, tab, logIn, type, run, write } = await openWays(t, ['root@jump$ ']);
  await logIn(0);
  type("PS1='app@jump$ ' bash --norc");
  await until(() => terminalService.getRecentOutput(tab.id).trimEnd().endsWith('\napp@jump$'));
  write();
  assert.match(await run('cd / || exit 1'), /finished/);
  assert.match(await run('cd /none || exit 1'), /finished/);
  write();
  assert.match(await run('rm -r cache'), /Nothing was run/);
});

test('a command that has waited for a program is not said to have run in that', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  terminalService.write(tab.id, 'head -n 1\r');
  await until(async () => (await terminalService.getKeyHolder(tab.id))?.program === 'head');
  const answer = runCommand({ tabIdOrName: 'Local', command: 'echo here' }, context);
  await records.until(({ events }) => events.some(({ type }) => type === 'command_started'));
  terminalService.write(tab.id, '\r');
  assert.match(await answer, /^The command has finished.*^here$/ms);
});

for (const [program, end] of [
  ['sqlite3', '.q'],
  [`bash -c "read -erp 'app=# '"`, '\\q'],
]) {
  test(`a chat that leaves a program by ${end} is told of no move`, async (t) => {
    const { terminalService, tab } = await openBashTab(t);
    const { context } = createToolContext(terminalService);
    const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
    terminalService.write(tab.id, `clear; ${program}\r`);
    await until(() =>
      /^(sqlite>|app=#)$/.test(terminalService.getRecentOutput(tab.id).trimEnd().split('\n').at(-1)!),
    );
    terminalService.userWritesToChat(context.sessionId);
    assert.match(await run(end!), /finished/);
    await terminalService.untilOwnPrompt(tab.id, 10_000);
    assert.match(await run('echo here'), /^here$/m);
  });
}

for (const shell of ['bash', 'fish', 'fish4']) {
  test(`a command that ends the ${shell} of its tab tells where the next one runs`, {
    skip: lacks(shell),
  }, async (t) => {
    const { service, home } = await openShellTab(t, { shell, startFiles: { '.bashrc': 'cd /usr' } });
    const directory = shell === 'bash' ? '/usr' : home;
    let dropped = 0;
    const { context } = createToolContext(service, { dropFurtherCalls: () => dropped++ });
    const run = (command: string) => runCommand({ tabIdOrName: 'tab', command }, context);
    const answer = await run('echo last; exit 3');
    assert.match(answer, /^last$.* new shell/ms);
    assert.ok(answer.includes(`stands in ${directory}, without`), answer);
    assert.equal(dropped, 1, 'further calls of the same answer were meant for the other shell');
    assert.match(await run('pwd'), new RegExp(`^${directory}$`, 'm'));
  });
}

for (const [end, isWithinShell] of [
  ['breaks', false],
  ['breaks', true],
  ['breaks before the first command', false],
  ['set -e\nfalse', false],
  ['exit 3', false],
] as const) {
  const place = isWithinShell ? 'in a shell within the shell' : 'here';
  test(`a command meant for another machine does not run ${place} once the connection has ended: ${end}`, async (t) => {
    const server = await startSshServer();
    t.after(() => server.close());
    appendFileSync(join(server.homeOf('alice'), '.bashrc'), "PS1='there$ '\n");
    const { terminalService, tab, directory } = await openBashTab(t);
    const { context } = createToolContext(terminalService);
    const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
    writeFileSync(join(directory, 'old'), '');
    const options = `-p ${server.port} -i ${server.keyPath} -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null`;
    const type = async (line: string, shown: RegExp) => {
      terminalService.write(tab.id, `${line}\r`);
      await until(() => shown.test(terminalService.getRecentOutput(tab.id)));
    };
    const logIn = async () => {
      await type(`clear; ssh ${options} alice@${server.host}`, /^there\$ *$/m);
      terminalService.userWritesToChat(context.sessionId);
    };
    if (isWithinShell) await type("PS1='inner$ ' bash --norc", /^inner\$ *$/m);
    await logIn();
    if (!end.includes('first')) {
      assert.match(await run('exit'), /finished/);
      assert.match(await run('ls'), /^old$/m, 'the chat has left by itself');
      await logIn();
      await run('echo there');
    }
    if (end.startsWith('breaks')) {
      await server.crash();
      await until(() => /\n(?!there).*[$#]$/.test(terminalService.getRecentOutput(tab.id).trimEnd()));
    } else await run(end);
    // Its user may have read no more of it than the chat.
    if (!isWithinShell && !end.includes('first')) terminalService.userWritesToChat(context.sessionId);
    assert.match(await run('rm old'), /a connection has ended.* Nothing was run/);
    assert.ok(existsSync(join(directory, 'old')));
    await run('rm old');
    assert.ok(!existsSync(join(directory, 'old')));
  });
}
