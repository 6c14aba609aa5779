import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab, untilPrinted } from '@tovrel/testing/agentTools.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openShellTab, until } from '@tovrel/testing/openShellTab.ts';
import { writeFile } from './editTools.ts';
import { runFleetCommand } from './fleetTools.ts';
import { runReadFile } from './readFile.ts';
import { runCommand, writeStdin } from './terminalTools.ts';

test('a tab in which somebody has logged in elsewhere says where commands run and whose files it has', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  appendFileSync(join(server.homeOf('alice'), '.bashrc'), "PS1='there$ '\n");
  const { terminalService, tab, directory } = await openBashTab(t);
  const place = `ssh -p ${server.port} alice@${server.host}`;
  const logIn = async () => {
    terminalService.write(tab.id, `${place} -o StrictHostKeyChecking=no\r`);
    await untilPrinted(terminalService, tab.id, 'password:');
    terminalService.write(tab.id, `${server.password}\r`);
    await untilPrinted(terminalService, tab.id, 'there$ ');
  };
  const asked: (string | undefined)[] = [];
  let beforeAnswer = async () => {};
  const { context, records } = createToolContext(terminalService, {
    commandPolicyService: {
      evaluate: async () => 'ask',
      requestApproval: async ({ tabName }) => {
        asked.push(tabName);
        await beforeAnswer();
        return true;
      },
    },
  });
  const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
  const file = { tabIdOrName: 'Local', filePath: join(directory, 'cfg.txt') };

  assert.doesNotMatch(await run('echo here'), /Note/);
  await logIn();
  terminalService.userWritesToChat(context.sessionId);
  assert.match(
    await run('echo $SSH_CONNECTION'),
    new RegExp(`^\\[Note: This went to Local, in \`${place}\`.*${server.port}`, 's'),
  );
  const note = `[Note: This is a file of ${hostname()}`;
  assert.ok((await writeFile({ ...file, content: 'new' }, context)).startsWith(note));
  assert.equal(readFileSync(file.filePath, 'utf8'), 'new');
  assert.ok((await runReadFile(file, context, { image: false })).resultText.startsWith(note));
  assert.deepEqual(asked, ['Local', `Local, in \`${place}\``]);
  const cards = records.events.flatMap((event) => ('tabName' in event ? [event.tabName] : []));
  assert.deepEqual([...new Set(cards)], ['Local', `Local, in \`${place}\``, `Local, not in \`${place}\``]);

  beforeAnswer = async () => {
    terminalService.write(tab.id, 'exit\r');
    await terminalService.untilOwnPrompt(tab.id, 10_000);
  };
  assert.match(await run('touch meant-for-the-server'), /^Nothing was run: .* would run on Local\.$/);
  beforeAnswer = async () => {
    terminalService.write(tab.id, 'cd /\r');
    await until(() => terminalService.getCwd(tab.id) === '/');
  };
  assert.match(await run('rm -r build'), /somebody has run a line in the terminal tab.* Nothing was run/);
  beforeAnswer = async () => {
    terminalService.write(tab.id, 'cd /tmp\r');
    await until(() => terminalService.getCwd(tab.id) === '/tmp');
  };
  const fleet = { targets: ['Local'], command: 'rm -r build' };
  assert.match(
    await runFleetCommand(fleet, context),
    /somebody has run a line in the terminal tab.* Nothing was run/,
  );
  beforeAnswer = async () => {
    terminalService.write(tab.id, 'cd /\r');
    await until(() => terminalService.getCwd(tab.id) === '/');
  };
  const keys = { tabIdOrName: 'Local', sequence: ['rm -r build\r'] };
  assert.match(await writeStdin(keys, context), /Nothing was sent: somebody has typed/);
});

test('what was allowed for one database does not run in another, although neither question names it', {
  skip: lacks('sqlite3'),
}, async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const open = async (name: string) => {
    terminalService.write(tab.id, `sqlite3 -cmd "select 'in ' || '${name}'" ${name}\r`);
    await untilPrinted(terminalService, tab.id, `in ${name}`);
  };
  await open('test.db');
  const asked: (string | undefined)[] = [];
  const { context } = createToolContext(terminalService, {
    commandPolicyService: {
      evaluate: async () => 'ask',
      requestApproval: async ({ tabName }) => {
        asked.push(tabName);
        terminalService.write(tab.id, '.quit\r');
        await terminalService.untilOwnPrompt(tab.id, 10_000);
        await open('production.db');
        return true;
      },
    },
  });
  const answer = await runCommand({ tabIdOrName: 'Local', command: 'drop table users;' }, context);
  assert.deepEqual(asked, ['Local, in `sqlite3`']);
  assert.match(answer, /^Nothing was run: .* would run in another program there\.$/);
});

test('what was allowed for a tab does not run in another one that has got its id', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const other = { type: 'local', id: tab.id, title: 'Other', cols: 80, rows: 24, cwd: directory } as const;
  const { context } = createToolContext(terminalService, {
    commandPolicyService: {
      evaluate: async () => 'ask',
      requestApproval: async () => {
        terminalService.kill(tab.id);
        await terminalService.createTerminal({ ...other, shell: '/bin/bash' });
        return true;
      },
    },
  });
  const answer = await runCommand({ tabIdOrName: tab.id, command: 'touch ran' }, context);
  assert.equal(answer, 'Nothing was run: "Local" was closed, and another tab has its id now.');
  assert.ok(!existsSync(join(directory, 'ran')));
});

test('the programs of start files are no place: a question waits until they have ended', async (t) => {
  const startFiles = { '.bashrc': 'touch ~/begun\nsleep 1\n', 'cfg.txt': 'a = 1' };
  const { service, home } = await openShellTab(t, { shell: 'bash', startFiles });
  const asked: (string | undefined)[] = [];
  const { context } = createToolContext(service, {
    commandPolicyService: {
      evaluate: async () => 'ask',
      requestApproval: async ({ tabName }) => {
        asked.push(tabName);
        return true;
      },
    },
  });
  await until(() => existsSync(join(home, 'begun')));
  const answer = runCommand({ tabIdOrName: 'tab', command: 'echo $((6*7))' }, context);
  const { resultText } = await runReadFile({ tabIdOrName: 'tab', filePath: 'cfg.txt' }, context, {
    image: false,
  });
  assert.doesNotMatch(resultText, /Note/);
  assert.match(await answer, /\n42\n/);
  assert.deepEqual(asked, ['tab']);
});
