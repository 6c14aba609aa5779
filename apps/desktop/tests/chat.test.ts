/*
 * Walks one chat through approval, refusal, stopping, queueing, attachments, rollback, search,
 * renaming, branching and export, while a second window has to follow. Replies are scripted on the
 * test's model before the step that asks for them, and `bothShow` is the meeting point after most
 * actions. The steps share one `Walk` and one conversation, so their order matters: later ones
 * look for texts, titles and drafts that earlier ones left. The whole walk runs once for each
 * display mode.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import type { Page } from 'playwright-core';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { filePanelOf } from './drivers/filesDriver.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

/** One chat, worked in the main window and watched in a second one, by keyboard and pointer alone. */
class Walk {
  readonly desktop: TestDesktop;
  readonly page: Page;
  readonly chat: ReturnType<typeof chatOf>;
  readonly other: ReturnType<typeof chatOf>;

  constructor(desktop: TestDesktop, second: Page) {
    this.desktop = desktop;
    this.page = desktop.page;
    this.chat = chatOf(desktop.page);
    this.other = chatOf(second);
  }

  /**
   * JSON escapes the line breaks inside messages, so `.*` in a pattern can reach from one message
   * into the next. Before the first request this is undefined.
   */
  get lastRequest(): string {
    return JSON.stringify(this.desktop.model.mainRequests.at(-1)?.body.messages);
  }

  /** Waits until both windows show `text`, and then the same tab, the same rows and the same cards. */
  async bothShow(text: string, state: 'running' | 'idle' = 'idle'): Promise<void> {
    // Text alone is not enough, since a reply can be on screen while its run goes on. For idle the
    // running mark has to leave the document, not merely be hidden.
    const views = [this.chat, this.other];
    for (const { panel, activeTab } of views) {
      await panel.locator('.chat-row, .chat-overlay').getByText(text).first().waitFor();
      await activeTab.getByTitle('running').waitFor({ state: state === 'running' ? 'visible' : 'detached' });
    }
    // A set keeps equal strings once, so a size of 1 means that both windows gave the same.
    const look = () => Promise.all(views.map(({ shown }) => shown()));
    // When they never agree, the assertion says how they differ.
    await waitFor('both windows to agree', async () => new Set(await look()).size === 1).catch(() => {});
    const [first, second] = await look();
    assert.equal(second, first);
  }
}

/**
 * One scripted reply that calls for a command in the tab Local. The answer that follows the
 * command's result needs an `expect` of its own.
 */
const run = (command: string) => [{ call: 'exec_command', args: { tabIdOrName: 'Local', command } }];

/**
 * Asks in the main window and approves there, while the other window opens the same chat in the
 * middle of the run and has to catch up.
 */
async function askAndApprove(walk: Walk) {
  const { desktop, page, chat, other } = walk;
  // The command holds 40+2 but not its result, so finding `sum=42` in the last request proves that
  // it ran and that its output went back to the model. The stars are Markdown and are gone from
  // the text looked for below.
  desktop.model.expect(run('echo sum=$((40+2))')).expect('It is **42**.');
  await chat.editor.click();
  await page.keyboard.type('Add on @loc');
  // The first Enter picks from the menu and the second sends. Without this wait the first could
  // come before the menu and send an unfinished message.
  await page.getByRole('option', { name: 'Local' }).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.type(' please');
  await page.keyboard.press('Enter');
  await chat.button('Allow').waitFor();
  await chat.panel.getByText('run_command on Local').waitFor();
  await other.reopen('Add on @Local please');
  await walk.bothShow('Allow', 'running');
  await chat.button('Allow').click();
  await walk.bothShow('It is 42.');
  // The question was answered in the main window, so its button has to be gone here too.
  assert.equal(await other.button('Allow').count(), 0);
  // The model gets the mention as a token with the tab's name and an id, not as the words on
  // screen.
  assert.match(walk.lastRequest, /Add on \[MENTION_TAB:#Local##[^#]+#\] please.*sum=42/);
}

/**
 * The question comes up in the main window and is refused in the other, so an answer has to count
 * from either side.
 */
async function refuse(walk: Walk) {
  const { desktop, chat, other } = walk;
  const file = join(desktop.home.path, 'refused');
  desktop.model.expect(run(`touch ${file}`)).expect('Left alone.');
  await chat.say('Touch it');
  await walk.bothShow('Deny', 'running');
  await other.button('Deny').click();
  await walk.bothShow('Left alone.');
  // The missing file shows that the refused command did not run; the texts on screen could not
  // tell.
  assert.deepEqual([await chat.button('Deny').count(), existsSync(file)], [0, false]);
}

async function stop(walk: Walk) {
  const { desktop, chat } = walk;
  // The pause keeps the reply unfinished after its first words, so there is a running answer to
  // stop.
  desktop.model.expect(['Thinking aloud', new Pause()]);
  await chat.say('Take long');
  await walk.bothShow('Thinking aloud', 'running');
  // A message sent during a run is turned down and stays in the editor. It is left there on
  // purpose: the next step puts it in the queue.
  await chat.say('too early');
  await chat.panel.getByText('Not sent: the agent').waitFor();
  assert.equal(await chat.editor.innerText(), 'too early');
  await chat.button('Stop').click();
  // Stopping ends the run but keeps the words that had already come.
  await walk.bothShow('Thinking aloud');
}

/**
 * Queues three messages, sorts them by pointer and by keyboard, and then sends them in the new
 * order.
 */
async function queueAndReorder(walk: Walk) {
  const { desktop, page, chat } = walk;
  await chat.button('Normal').click();
  // This queues `too early`, still in the editor from the step before, so the cards begin as too
  // early, second, third.
  await chat.button('Add to queue').click();
  await chat.say('second');
  await chat.say('third');
  const cards = chat.panel.getByRole('listitem');
  await cards.first().hover();
  await page.mouse.down();
  const target = (await cards.last().boundingBox())!;
  await waitFor('the slot', async () => {
    // Each try goes to a slightly different place, 50 to 70 px from the left edge and 4 px below
    // the last card, so that the pointer really moves and the page gets new events until it shows
    // the slot.
    await page.mouse.move(target.x + 50 + Math.random() * 20, target.y + target.height + 4, { steps: 3 });
    return (await chat.panel.locator('[data-drop-at-end]').count()) > 0;
  });
  await page.mouse.up();
  // The drag has left second, third, too early. The card at index 1 is `third`, and moving it up
  // gives third, second, too early.
  await cards.nth(1).getByRole('button').press('Alt+ArrowUp');
  assert.deepEqual(await cards.allInnerTexts(), ['$ third', '$ second', '$ too early']);
  desktop.model.expect('One.').expect('Two.').expect('Three.');
  const notice = chat.panel.getByText('3 messages are not sent yet.');
  await notice.waitFor();
  // Leaving queue mode with cards still waiting must hide neither them nor the notice.
  await chat.button('Queue').click();
  await chat.button('Normal').waitFor();
  assert.deepEqual([await notice.count(), await cards.count()], [1, 3], 'nothing hides with the mode');
  await chat.button('Send now').click();
  await walk.bothShow('Three.');
  // Each answer stands between its message and the next, so the messages went out one after
  // another and not as one batch.
  assert.match(walk.lastRequest, /third.*One\..*second.*Two\..*too early/);
}

async function mentionFile(walk: Walk) {
  const { desktop, page, chat } = walk;
  const folder = join(desktop.home.path, 'incident');
  mkdirSync(folder);
  writeFileSync(join(folder, 'notes.txt'), 'disk is full');
  const workspace = workspaceOf(page);
  // The panel's id is read from the layout, so that the driver works on the panel that has just
  // been opened.
  await workspace.button('Files · Open File Panel').click();
  const files = filePanelOf(
    page,
    (await workspace.panels('filesystem').getAttribute('data-layout-panel-id'))!,
  );
  await files.open(folder);
  await workspace.drag(files.row('notes.txt'), chat.editor);
  await chat.editor.getByText('notes.txt').waitFor();
  desktop.model.expect('Read.');
  // Nothing is typed beside the file: a mention alone makes a message.
  await page.keyboard.press('Enter');
  await walk.bothShow('Read.');
  await walk.bothShow('notes.txt');
  // The words stand in the file and not in its name, so the content itself has reached the model.
  assert.match(walk.lastRequest, /disk is full/);
}

async function pasteImage(walk: Walk) {
  const { desktop, page, chat, other } = walk;
  await chat.editor.click();
  await chat.copyPicture();
  await page.keyboard.press('Control+v');
  // The button belongs to the attached image. Sending before it is there could leave the picture
  // behind.
  await chat.button('Remove image').waitFor();
  desktop.model.expect('Seen.');
  await chat.say('Look');
  await walk.bothShow('Seen.');
  for (const { transcript } of [chat, other]) await transcript.getByAltText('Attached image').waitFor();
}

/**
 * Takes back the message with the image, edits it and sends it again, which has to remove the old
 * answer from both windows and from what the model is told.
 */
async function rollBack(walk: Walk) {
  const { desktop, page, chat, other } = walk;
  // The last such button belongs to `Look`, whose text and image return to the editor.
  await chat.button('Rollback and re-edit').last().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Rollback' }).click();
  await chat.button('Remove image').click();
  await other.transcript.getByText('Seen.').waitFor({ state: 'detached' });
  await walk.bothShow('Read.');
  assert.equal(await chat.editor.innerText(), 'Look');
  desktop.model.expect('Nothing to see.');
  await chat.button('Send').click();
  await walk.bothShow('Nothing to see.');
  // The new request must not carry the answer that was rolled back.
  assert.doesNotMatch(walk.lastRequest, /Seen\./);
}

/**
 * Each window searches for itself. The query is in small letters and the answer begins with a
 * capital, so case must not matter.
 */
async function find(walk: Walk) {
  for (const { editor, panel, button } of [walk.chat, walk.other]) {
    await editor.press('Control+f');
    await panel.getByPlaceholder('Find in current chat...').pressSequentially('left alone');
    await panel.locator('[data-match="active"]').getByText('Left alone.').waitFor();
    await panel.getByText('1/1').waitFor();
    await panel.page().keyboard.press('Escape');
    // The search has led up to an early answer, so each window goes back to its end before the two
    // are compared.
    await button('⇥ Bottom').click();
  }
  await walk.bothShow('Nothing to see.');
}

/**
 * Renames from the menu of the row that holds `text`, and waits for the new title on both windows'
 * tabs.
 */
async function rename(walk: Walk, title: string, text: string) {
  const { page, chat, other } = walk;
  await chat.transcript.getByText(text).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  const field = page.getByRole('dialog').getByRole('textbox');
  assert.equal(await field.inputValue(), await chat.activeTitle());
  // The tabs have to show exactly this title, so typing must replace the old one in the field and
  // not add to it.
  await field.pressSequentially(title);
  await page.keyboard.press('Enter');
  for (const { activeTab } of [chat, other]) await activeTab.getByText(title, { exact: true }).waitFor();
  await walk.bothShow(text);
}

async function branch(walk: Walk) {
  const { chat, other } = walk;
  // The last button would keep the whole chat. The one before it belongs to `Read.`, so the branch
  // ends there and lacks `Nothing to see.`
  await chat.button('Branch from here').nth(-2).click();
  await chat.transcript.getByText('Nothing to see.').waitFor({ state: 'detached' });
  // Branching moves the main window alone: the other stays with the original chat until it opens
  // the branch by its title.
  await other.transcript.getByText('Nothing to see.').waitFor();
  await other.reopen((await chat.activeTitle())!);
  await walk.bothShow('Read.');
}

async function exportChat({ desktop: { home }, chat, other }: Walk) {
  const exported: string[] = [];
  for (const [index, { panel, button }] of [chat, other].entries()) {
    // Each window writes to a file of its own, or the second wait would be met by the first
    // export.
    const file = join(home.path, `chat-${index}.md`);
    // A script in place of the system's file dialog prints the path, as if the user had chosen it.
    home.install('zenity', `echo "${file}"`);
    await button('Export History').click();
    await panel.page().getByRole('menuitem', { name: 'Export history' }).click();
    await waitFor('the export', () => existsSync(file) && readFileSync(file, 'utf8').includes('Read.'));
    // The line about the export itself is cut, so that the comparison covers the conversation
    // alone.
    exported.push(readFileSync(file, 'utf8').replace(/^.*Exported.*$/im, ''));
  }
  // The `s` flag lets the dots cross line breaks. The branch has to hold its title and what it
  // took over from the original chat.
  assert.match(exported[0], /Fork.*sum=42.*Three\./s);
  assert.equal(exported[1], exported[0]);
}

/**
 * Goes from the branch back to the original, which alone has `Nothing to see.`, closes it, and
 * opens it once more from the history.
 */
async function reopen(walk: Walk) {
  for (const view of [walk.chat, walk.other]) {
    await view.reopen('Disks');
    await view.transcript.getByText('Nothing to see.').waitFor();
    await view.activeTab.getByRole('button', { name: 'Close' }).click();
    await view.transcript.getByText('Nothing to see.').waitFor({ state: 'detached' });
    await view.reopen('Disks');
  }
  await walk.bothShow('Nothing to see.');
}

for (const displayMode of ['classic', 'seamless'] as const) {
  test(`${displayMode}: a second window shows the same at every step of a chat`, async (t) => {
    const desktop = await startDesktop(t, { settings: CHAT_SETTINGS, uiSettings: { chat: { displayMode } } });
    const { page } = desktop;
    const { drag, tabs, zone } = workspaceOf(page);
    await chatOf(page).button('New session').click();
    // The second window comes about as a user would make it, by dragging a chat tab out of the
    // first.
    const second = await desktop.openWindow(() => drag(tabs('chat').last(), zone('detach')));
    // Tall enough for every row to be drawn, and wide enough for the tabs beside a file panel.
    for (const window of [page, second]) await window.setViewportSize({ width: 1900, height: 1900 });
    const walk = new Walk(desktop, second);

    // The steps run strictly one after another, since each needs the chat as the last one left it.
    for (const step of [
      askAndApprove,
      refuse,
      stop,
      queueAndReorder,
      mentionFile,
      pasteImage,
      rollBack,
      find,
    ])
      await step(walk);
    // The original gets its title before the branch is made, so that `reopen` can find it apart
    // from `Fork`.
    await rename(walk, 'Disks', 'Nothing to see.');
    await branch(walk);
    await rename(walk, 'Fork', 'Read.');
    await exportChat(walk);
    await reopen(walk);
    await desktop.screenshot(`chat-${displayMode}`);
  });
}
