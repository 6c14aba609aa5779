/*
 * Plays a user at the chat panel's controls, with a scripted model, a terminal or a remote client
 * where one is needed, and checks what the panel does about failures, waiting, queues and focus.
 * Each test starts a desktop of its own and drives it through `chatOf(page)`. Replies are scripted
 * with `model.expect` before the action that makes the model speak, and are used up in that order.
 * A `Pause` within a script holds the reply there, so that a test can look at the state in
 * between.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GatewaySessionSummary } from '@tovrel/shared/chat/chatView.ts';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('a reply or a stop that fails can be given again; a question is answered under its own id', async (t) => {
  const desktop = await startDesktop(t, { uiSettings: { language: 'zh-CN' } });
  const { page } = desktop;
  const chat = chatOf(page);
  await page.setViewportSize({ width: 700, height: 520 });
  await chat.show([
    {
      type: 'command',
      content: 'sleep 99',
      metadata: { tabName: 'a-machine-with-a-very-long-name.example.test' },
    },
    {
      type: 'ask',
      role: 'system',
      content: `rm ${'/var/log/old '.repeat(8)}`,
      backendMessageId: 'step',
      metadata: { approvalId: 'second' },
    },
  ]);
  // The handle refers to the array inside the page, not to a copy. The calls that the clicks add
  // later are therefore there when `jsonValue` reads it at the end.
  const calls = await page.evaluateHandle(() => {
    const calls: string[] = [];
    const failsAtFirst = async (call: string) => {
      // Has to be asked before the push, or no call would ever count as the first. Calls are told
      // apart by their whole text, so "second allow" and "second deny" each fail once.
      const isFirst = !calls.includes(call);
      calls.push(call);
      if (isFirst) throw new Error('The host is away.');
      return { ok: true } as const;
    };
    korvash.agent.replyMessage = (id, reply) => failsAtFirst(`${id} ${Object.values(reply)}`);
    korvash.agent.stopTask = async () => void (await failsAtFirst('stop'));
    appStore.chat.activeSession!.setRunState(true, null);
    return calls;
  });
  await desktop.screenshot('chat-narrow-chinese');

  // Five clicks make seven calls, as each stop first denies the open question and then stops the
  // task. The stop is sent even when the denial before it has failed, and the second click repeats
  // both. The command is answered under its message id "m0", the question under its `approvalId`
  // "second" rather than "m1" or "step".
  for (const name of ['跳过等待', '跳过等待', '允许', '停止', '停止']) await chat.button(name).click();
  await chat.button('发送').waitFor();
  assert.equal(
    (await calls.jsonValue()).join(),
    'm0 SKIP_WAIT,m0 SKIP_WAIT,second allow,second deny,stop,second deny,stop',
  );
  assert.equal(await chat.button('允许').count(), 0);
  assert.ok(await chat.button('跳过等待').isDisabled());
});

test('a command that a stop leaves running is said to go on, until it has ended', async (t) => {
  const { page, model } = await startDesktop(t);
  const chat = chatOf(page);
  const terminal = await ShownTerminal.open(page);
  // `read` keeps the command running until a line is typed, and the subshell then gives it exit
  // code 3, which the transcript shows as "Failed".
  const command = 'echo asking; read line; (exit 3)';
  model.expect([{ call: 'exec_command', args: { tabIdOrName: terminal.id, command } }]);
  await chat.say('Ask me');
  // The anchors ask for a line of just this word. The typed command line also contains "asking"
  // and would otherwise match before the command has run.
  await terminal.shows(/^asking$/m);
  await chat.button('Stop').click();
  await chat.transcript.getByText('goes on in the tab').waitFor();
  await terminal.run('answer');
  await chat.transcript.getByRole('img', { name: 'Failed' }).waitFor();
  assert.equal(await chat.transcript.getByText(/goes on in the tab|aborted/).count(), 0);
});

test('a command waits for the line that somebody has begun in its tab, and says so until it goes on', async (t) => {
  const { page, model } = await startDesktop(t);
  const chat = chatOf(page);
  const terminal = await ShownTerminal.open(page);
  // Put in without Enter, so the shell holds a line that is begun but not run. This has to come
  // before the prompt, or the agent's command would find a free tab.
  await page.keyboard.insertText('rm -r old');
  model.expect([{ call: 'exec_command', args: { tabIdOrName: terminal.id, command: 'echo agent' } }]);
  model.expect('Done.');
  await chat.say('Work');
  const words = chat.transcript.getByText('waits for the line begun in Local (1)', { exact: true });
  await words.waitFor();
  // Completes the line to `rm -r old.log`. No such file exists, so `rm` complains, and its
  // complaint proves that the begun line was run whole, with nothing of the agent's command mixed
  // into it.
  await terminal.run('.log');
  await chat.transcript.getByText('Done.').waitFor();
  assert.equal(await words.count(), 0);
  // The complaint has to stand above "agent": the agent's command ran after the user's line, not
  // before it.
  await terminal.shows(/^rm: .*old\.log.*\n(?:.*\n)*agent$/m);
});

test('a chat is mentioned, a queued prompt edited, and stored chats are renamed and deleted', async (t) => {
  const { page, model } = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { keyboard } = page;
  const chat = chatOf(page);
  for (const title of ['Disk cleanup', 'Certificates']) {
    model.expect(`${title} done.`);
    await chat.say(title);
    await chat.transcript.getByText(`${title} done.`).waitFor();
    await chat.idle();
    await chat.button('New session').click();
  }

  await chat.button('Normal').click();
  // The Enter within `say` does not queue this text yet. The option is picked after it, and only
  // the next Enter puts the prompt into the queue.
  await chat.say('@chat');
  await page.getByRole('option', { name: 'Disk cleanup' }).click();
  await keyboard.press('Enter');
  const queued = async () => {
    // Polls until the first queued prompt has some content. An empty queue gives undefined, which
    // just means another round.
    const content = await page.waitForFunction(
      () => appStore.chat.belongings.queueOf(appStore.chat.activeSessionId!).prompts.at(0)?.content,
    );
    return content.jsonValue();
  };
  const prompt = await queued();
  assert.match(prompt!, /^\[MENTION_PASS_CHAT:#[\w-]+##Disk%20cleanup#\]$/);
  // Leaves a draft in the composer, so that editing the queued prompt has something to replace and
  // asks first. The draft must be gone from the text that is queued again below.
  await keyboard.type('in the way');
  await chat.button('Edit').click();
  await page.getByRole('button', { name: 'Replace and Edit' }).click();
  await page.evaluate(() => navigator.clipboard.writeText(' again'));
  await chat.transcript.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Paste' }).click();
  await chat.editor.getByText('again').waitFor();
  await keyboard.press('Enter');
  assert.equal(await queued(), `${prompt} again`);

  const storedTitles = async () =>
    (await page.evaluate(() => korvash.agent.getAllChatHistory())).map(({ title }) => title).join();
  const history = page.getByRole('dialog', { name: 'Chat History' });
  await chat.button('Chat History').click();
  // The first entry is "Certificates", the later of the two chats. It becomes "TLS", and once
  // "Disk cleanup" is deleted, "TLS" is all that is left in the store.
  await history.getByRole('button', { name: 'Rename session' }).first().click();
  await keyboard.type('TLS');
  await keyboard.press('Enter');
  await chat.button('TLS').waitFor({ state: 'attached' });
  await history.getByRole('button', { name: 'Select Mode' }).click();
  await history.getByRole('button', { name: /^Disk cleanup/ }).click();
  assert.deepEqual(await seriousViolations(page, '.chat-history'), []);
  await history.getByRole('button', { name: 'Delete (1)' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await waitFor('the deletion', async () => (await storedTitles()) === 'TLS');
});

test('a model that says nothing is named as what the chat waits for, until it speaks', async (t) => {
  const desktop = await startDesktop(t);
  const chat = chatOf(desktop.page);
  const thinking = new Pause();
  const speaking = new Pause();
  desktop.model.expect([thinking, 'Well,', speaking, ' yes.']);
  await chat.say('Is it up?');
  const wait = chat.panel.getByText(/^Waiting for the model: \d+ s$/);
  await wait.waitFor();
  await desktop.screenshot('chat-waits-for-model');
  thinking.release();
  await chat.transcript.getByText('Well,').waitFor();
  // Checked while `speaking` still holds the rest of the reply, so it is the first words that end
  // the waiting, not the end of the answer.
  await wait.waitFor({ state: 'detached' });
  speaking.release();
  await chat.idle();
});

test('a command can be allowed in a panel that is too low for an answer and the composer', async (t) => {
  const { page, model } = await startDesktop(t, { settings: CHAT_SETTINGS });
  const chat = chatOf(page);
  await page.setViewportSize({ width: 1720, height: 180 });
  model.expect([{ call: 'exec_command', args: { tabIdOrName: 'Local', command: 'uptime' } }]).expect('Done.');
  await chat.say('Go');
  await chat.button('Allow').scrollIntoViewIfNeeded();
  // A question that has moved waits anew, and the window tells so with its next frame.
  await chat.frames();
  // To a button that is deaf still, Playwright would come back with another scroll.
  await chat.ready('Allow').click();
  await chat.transcript.getByText('Done.').waitFor();
});

test('whichever button was pressed, the next key goes to the composer', async (t) => {
  const { page, model } = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { keyboard } = page;
  const chat = chatOf(page);
  const press = (name: string) => () => chat.button(name).last().click();
  // Waits until the dialog has left the page, since a key typed before that could go to the dialog
  // instead of the composer.
  const confirm = (name: string, button: string) => async () => {
    await chat.button(name).last().click();
    await page.getByRole('alertdialog').getByRole('button', { name: button }).click();
    await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  };
  // Is never released: the "Stop" step ends the turn while the model is held here.
  const thinking = new Pause();
  const allowByKeyboard = async () => {
    await chat.ready('Allow').waitFor();
    await keyboard.press('Shift+Tab');
    await keyboard.press('Enter');
    // Makes sure that the model is at work on its second reply, so that the "Stop" step after this
    // one has a task to stop.
    await thinking.reached;
  };
  const branch = async () => {
    await press('Queue')();
    await press('Send')();
    await press('Branch from here')();
    await waitFor('the branch', async () => (await chat.activeTitle())!.endsWith('_branch'));
  };
  model
    .expect([{ call: 'exec_command', args: { tabIdOrName: 'Local', command: 'uptime' } }])
    .expect([thinking])
    .expect('Again.');

  // Each step builds on the text the one before has left, so their order is fixed. After "Stop"
  // the composer holds "bcd"; "Add to queue" empties it and "e" is typed; "Replace and Edit" swaps
  // "e" for "bcd", and "f" makes "bcdf". The rollback then puts the old prompt "a" on a line above
  // that.
  const steps: [() => Promise<void>, string][] = [
    [press('New session'), 'a'],
    [press('Send'), 'b'],
    [allowByKeyboard, 'bc'],
    [press('Stop'), 'bcd'],
    [press('Normal'), ''],
    [press('Add to queue'), 'e'],
    [confirm('Edit', 'Replace and Edit'), 'bcdf'],
    [confirm('Rollback and re-edit', 'Rollback'), 'a\nbcdfg'],
    [branch, 'h'],
  ];
  for (const [index, [step, expected]] of steps.entries()) {
    await step();
    // An empty expectation marks a step that only prepares the next one, here the change to
    // queueing. No key is typed after it.
    if (!expected) continue;
    await chat.frames();
    // Only the last character is typed, as the rest has to be there already. For "bcd" that is
    // "d", after "bc" from the steps before.
    await keyboard.type(expected.at(-1)!);
    assert.equal(await chat.editor.innerText(), expected, `step ${index}`);
  }
});

test('a chat that a remote client renames or deletes changes in the window that has it open', async (t) => {
  const desktop = await startDesktop(t);
  const chat = chatOf(desktop.page);
  desktop.model.expect('Hello.');
  await chat.say('Hi');
  await chat.transcript.getByText('Hello.').waitFor();
  await chat.idle();
  const sessionId = await desktop.page.evaluate(() => appStore.chat.activeSessionId);
  const client = await desktop.connect();
  await client.call('agent:renameSession', { sessionId, newTitle: 'Disks' });
  await chat.activeTab.getByText('Disks').waitFor();

  // What is typed on is meant for no other chat.
  await chat.editor.click();
  await desktop.page.keyboard.type('Delete the logs of ');
  await client.call('agent:deleteChatSession', { sessionId });
  await chat.activeTab.getByText('New Chat').waitFor();
  // The second half of the sentence is typed when the new chat has already taken the place of the
  // deleted one. Neither half may turn up in its composer.
  await desktop.page.keyboard.type('yesterday');
  assert.equal(await chat.editor.textContent(), '');
  assert.equal(await chat.panel.locator('.panel-tab').count(), 1);
  const openIds = await desktop.page.evaluate(async () => Object.keys(await korvash.chats.list()));
  assert.ok(!openIds.includes(sessionId!), 'it would be back after a start');
});

test('a queue stops with its task, also when a remote client stops that or deletes the chat', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { page, model } = desktop;
  const chat = chatOf(page);
  await chat.button('Normal').click();
  await chat.button('Queue').waitFor();
  // Three prompts, because each of the two runs takes one: even in the second run there is one
  // left that a queue which did not stop would go on with.
  for (const text of ['One', 'Two', 'Three']) {
    await chat.say(text);
    await chat.panel.getByRole('listitem').getByText(text).waitFor();
  }
  const sessionId = await page.evaluate(() => appStore.chat.activeSessionId);
  const client = await desktop.connect();
  const busyAfter = async (method: string) => {
    const working = new Pause();
    model.expect(['Half', working]);
    await chat.button('Run queue').click();
    await working.reached;
    await client.call(method, { sessionId });
    // Asked once and without polling, so the stop or the deletion must have taken effect when its
    // call returns. A queue that went on with its next prompt would show as `[true]`.
    const { sessions } = await client.call<{ sessions: GatewaySessionSummary[] }>('session:list');
    return sessions.map(({ isBusy }) => isBusy);
  };
  assert.deepEqual(await busyAfter('agent:stopTask'), [false]);
  assert.deepEqual(await busyAfter('agent:deleteChatSession'), []);
});
