import assert from 'node:assert/strict';
import { readFileSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { openTestTabs, type TestTabs } from '@tovrel/testing/testTabs.ts';
import { makePlaces, readTree } from '@tovrel/testing/testTrees.ts';
import { FileSystemService } from '../../files/FileSystemService.ts';
import { FileTransferService } from '../../files/FileTransferService.ts';
import { OwnFiles } from '../../security/OwnFiles.ts';
import type { BackgroundFileTransferInput } from '../ToolExecutionContext.ts';
import type { CommandApprovalRequest } from './commands/CommandPolicy.ts';
import { copyBetweenTabs, copyBetweenTabsSchema, readFileTransferStatus } from './transferTools.ts';

describe('copies that the agent starts', () => {
  let tabs: TestTabs;
  let fileTransferService: FileTransferService;
  before(async () => {
    tabs = await openTestTabs();
    fileTransferService = new FileTransferService(new FileSystemService(tabs.terminals), tabs.terminals);
  });
  after(() => tabs.close());

  const args = (from: string, to: string, target = 'Tab elsewhere') =>
    copyBetweenTabsSchema.parse({
      sourceTabIdOrName: 'local',
      sourcePaths: [`${from}/x`],
      targetTabIdOrName: target,
      targetDirPath: to,
    });

  test('a copy is answered at once, and its run learns of the end', async (t) => {
    const { from, to } = makePlaces(t, { x: 'new' }, { x: 'old' });
    const steps: [string, BackgroundFileTransferInput][] = [];
    const { context, records } = createToolContext(tabs.terminals, { fileTransferService });
    context.background.registerBackgroundFileTransfer = (transfer) => steps.push(['registered', transfer]);
    context.background.completeBackgroundFileTransfer = (transfer) => steps.push(['completed', transfer]);
    const answer = await copyBetweenTabs(args(from, to), context);
    const { message, transfer, next_step } = JSON.parse(answer);
    assert.equal(message, 'File copy started asynchronously. Do not assume it has completed.');
    assert.deepEqual([transfer.status, transfer.conflict_strategy], ['queued', 'rename']);
    assert.ok(next_step.includes(`transferId="${transfer.transfer_id}" to check`));
    assert.deepEqual(
      records.events.map(({ type }) => type),
      ['sub_tool_started', 'sub_tool_delta', 'sub_tool_finished'],
    );

    await records.until(({ notices }) => notices.length > 0);
    const record = {
      transferId: transfer.transfer_id,
      sourceTerminalId: 'local',
      sourceTerminalName: 'This machine',
      targetTerminalId: 'elsewhere',
      targetTerminalName: 'Tab elsewhere',
      sourcePaths: [`${from}/x`],
      targetDirPath: to,
      itemNames: ['x'],
    };
    assert.deepEqual(steps, [
      ['registered', record],
      ['completed', { ...record, status: 'success' }],
    ]);
    assert.equal(records.notices[0]?.dedupeKey, `file_transfer_finished:${transfer.transfer_id}`);
    assert.deepEqual(readTree(to), { x: 'old', 'x (1)': 'new' });
  });

  test('a failed copy is read with its reason and a caution', async (t) => {
    const { from, to } = makePlaces(t, {});
    const { context, records } = createToolContext(tabs.terminals, {
      fileTransferService,
      sessionId: 'failed',
    });
    await copyBetweenTabs(args(from, to), context);
    await records.until(({ notices }) => notices.length > 0);
    const { transfers } = JSON.parse(await readFileTransferStatus({ includeCompleted: true }, context));
    assert.deepEqual(Object.keys(transfers[0]), [
      ...['transfer_id', 'origin', 'status', 'source_terminal_id', 'source_terminal_name'],
      ...['source_machine_identity', 'target_terminal_id', 'target_terminal_name', 'target_machine_identity'],
      ...['target_dir_path', 'item_names', 'conflict_strategy', 'bytes_done', 'total_bytes'],
      ...['transferred_files', 'total_files', 'percent', 'message', 'error_message'],
      ...['target_output_may_be_incomplete', 'caution', 'created_at', 'updated_at', 'completed_at'],
    ]);
    assert.equal(transfers[0].error_message, `Source path not found: ${from}/x`);
    const { transfer_id: transferId } = transfers[0];
    const one = await readFileTransferStatus({ transferId, includeCompleted: true }, context);
    assert.deepEqual(JSON.parse(one), { transfer: transfers[0] });
    const open = await readFileTransferStatus({ includeCompleted: false }, context);
    assert.deepEqual(JSON.parse(open), { transfers: [] });
  });

  test("no copy reaches Tovrel's own files unasked, whichever tab and link lead to them", async (t) => {
    const { from, to } = makePlaces(t, { x: 'new', 'd/own/x': 'new' }, { 'own/x': 'old', 'd/': '' });
    symlinkSync('../own', join(to, 'd/own'));
    const questions: CommandApprovalRequest[] = [];
    const { context, records } = createToolContext(tabs.terminals, {
      fileTransferService,
      ownFiles: new OwnFiles({ directories: [join(to, 'own')], open: async () => [] }),
      commandPolicyService: {
        evaluate: async () => 'allow',
        requestApproval: async (request) => {
          questions.push(request);
          return false;
        },
      },
    });
    const copy = (name: string, targetDirPath: string, source = 'elsewhere', target = 'local') =>
      copyBetweenTabs(
        {
          sourceTabIdOrName: source,
          sourcePaths: [join(from, name)],
          targetTabIdOrName: target,
          targetDirPath,
          conflictStrategy: 'overwrite',
        },
        context,
      );
    const refusal = `Error: User rejected writing to ${join(to, 'own/x')}, where`;
    assert.ok((await copy('x', join(to, 'own'))).startsWith(refusal));
    assert.ok((await copy('x', join(to, 'own'), 'local', 'elsewhere')).startsWith(refusal));
    assert.deepEqual(
      questions.map(({ tabName }) => tabName),
      ['This machine', 'Tab elsewhere'],
    );
    await copy('d', to);
    await records.until(({ notices }) => notices.length > 0);
    assert.match(records.notices[0].content, /"error": ".*\/to\/d\/own.* leads to where Tovrel keeps/);
    assert.equal(readFileSync(join(to, 'own/x'), 'utf8'), 'old');
  });

  test('no copied directory takes the place of a home unasked, and no own file leaves the machine', async (t) => {
    const home = (await tabs.terminals.getHomeDir('elsewhere'))!;
    const { from, to } = makePlaces(t, {
      [`${basename(home)}/.bashrc`]: 'new',
      'own/key': 'secret',
      'app/.git/config': 'new',
      'app/docker/bashrc': 'new',
      '.ssh/authorized_keys': 'new',
    });
    const questions: string[] = [];
    const { context, records } = createToolContext(tabs.terminals, {
      fileTransferService,
      ownFiles: new OwnFiles({ directories: [join(from, 'own')], open: async () => [] }),
      commandPolicyService: {
        evaluate: async () => 'ask',
        requestApproval: async ({ command }) => {
          questions.push(command);
          return false;
        },
      },
    });
    const copy = (path: string, place = to) =>
      copyBetweenTabs({ ...args(from, place), sourcePaths: [path], conflictStrategy: 'overwrite' }, context);
    for (const path of [from, join(from, 'own/key')]) {
      assert.match(await copy(path), /^Error: User rejected copying to Tab elsewhere: /);
      assert.equal(
        questions.pop(),
        `Copy to Tab elsewhere: ${path}, where Tovrel keeps its own rules, settings and secrets`,
      );
    }
    await copy(join(from, '.ssh'));
    await copy(join(from, basename(home)), dirname(home));
    assert.deepEqual(
      questions.splice(0),
      [join(to, '.ssh'), home].map((path) => `Write to ${path}, by which commands can run unasked`),
    );
    // A project may hold files of such names, also where it has been before.
    for (const count of [1, 2]) {
      await copy(join(from, 'app'));
      await records.until(({ notices }) => notices.length === count);
      assert.match(records.notices.at(-1)!.content, /"status": "success"/);
    }
    assert.deepEqual(questions, []);
  });

  test('a copy that cannot start says why', async () => {
    const { context, records } = createToolContext(tabs.terminals, { fileTransferService });
    assert.equal(
      await copyBetweenTabs(args('/', '/', 'nowhere'), context),
      'Error: Target terminal tab "nowhere" not found. It may have been closed by the user.',
    );
    assert.deepEqual(records.events, []);
    // An address of this machine: the copy would stay on it.
    assert.equal(
      await copyBetweenTabs(args('/', '/', 'alice'), context),
      'Error: File transfer tool requires two terminal tabs on different machines.',
    );
    assert.equal(records.events.length, 3);
    assert.equal(
      await readFileTransferStatus({ transferId: 'x', includeCompleted: true }, context),
      'Error: File transfer not found: x',
    );
    const { context: without } = createToolContext(tabs.terminals);
    assert.equal(
      await copyBetweenTabs(args('/', '/'), without),
      'Error: File transfer service is not available.',
    );
  });
});
