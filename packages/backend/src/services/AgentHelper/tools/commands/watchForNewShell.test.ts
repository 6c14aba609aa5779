import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { runCommand } from '../terminalTools.ts';

test('the first result of a shell that has taken the place of another one says so, with the directory', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const run = (command: string) => runCommand({ tabIdOrName: 'Local', command }, context);
  assert.doesNotMatch(await run('cd /; export LOST=1; echo first'), /Note/);
  terminalService.write(tab.id, 'exit\r');
  await until(() => terminalService.getNewShell(tab.id, context.sessionId) !== undefined);
  const { context: other } = createToolContext(terminalService, {
    sessionId: 'new',
    hasUsedTab: () => false,
  });
  assert.doesNotMatch(await runCommand({ tabIdOrName: 'Local', command: 'true' }, other), /Note/);
  other.hasUsedTab = () => true;
  assert.doesNotMatch(await runCommand({ tabIdOrName: 'Local', command: 'true' }, other), /Note/);
  terminalService.write(tab.id, 'cd /tmp\r');
  await until(() => terminalService.getCwd(tab.id) === '/tmp');
  const answer = await run('cd /usr; echo "lost: $LOST"');
  assert.ok(
    answer.startsWith(
      '[Note: This tab has a new shell, since its last one has ended. The command began in /tmp,',
    ),
  );
  assert.match(answer, /^lost:$/m);
  assert.doesNotMatch(JSON.stringify(records.events), /Note/, 'the card in the chat shows the output alone');
  assert.doesNotMatch(await run('pwd'), /Note/);
});
