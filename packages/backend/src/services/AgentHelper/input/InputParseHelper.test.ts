import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';
import type { TerminalRecord, TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { USER_INSERTED_INPUT_TAG } from '../messageTags.ts';
import { InputParseHelper, type ParseInputOptions } from './InputParseHelper.ts';

const MIB = 1024 * 1024;

const TAB = { id: 'tab-1', title: 'db-primary' } as TerminalRecord;
const SNAPSHOT: Partial<TerminalRuntimeSnapshot> = {
  ...TAB,
  type: 'ssh',
  runtimeState: 'ready',
  reconnectable: true,
};

const terminalService = {
  getDisplayTerminals: () => [TAB],
  getRecentOutput: (id: string) => `$ uptime of ${id}`,
  getTerminalRuntimeSnapshot: () => SNAPSHOT as TerminalRuntimeSnapshot,
  // Throws for one path to play a broken connection; other paths pass as small files, so that
  // readFile is reached.
  statFile: async (_id: string, path: string) => {
    if (path === '/gone') throw new Error('connection lost');
    return { exists: true, isDirectory: false, size: 4 };
  },
  // The content names both tab and path, so the expected text proves that the right terminal was
  // asked.
  readFile: async (id: string, path: string) => Buffer.from(`${path} of ${id}`),
};

const skillService = {
  async readSkillContentByName(name: string) {
    if (name !== 'deploy') throw new Error(`Skill "${name}" not found.`);
    return { info: { name, filePath: '/skills/deploy.md' } as SkillInfo, content: 'Roll out slowly.' };
  },
};

const parse = (input: Parameters<typeof InputParseHelper.parseAndEnrich>[0], options?: ParseInputOptions) =>
  InputParseHelper.parseAndEnrich(input, skillService, terminalService, options);

test('what the mentions point at stands before the request, each thing once', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {});
  const directory = temporaryDirectory(t);
  // The two .conf files stand on either side of the size limit: 3999 bytes are included, 4000 are
  // not. The picture and the PDF are small, so it is their kind that keeps them out.
  const sizes = { 'fits.conf': 3999, 'large.conf': 4000, 'picture.png': 10, 'scan.pdf': 10 };
  for (const [name, size] of Object.entries(sizes)) writeFileSync(join(directory, name), 'x'.repeat(size));
  // The zero byte makes this binary content under a name without an extension; it must not appear
  // as text.
  writeFileSync(join(directory, 'data'), 'a\0b');
  // Mixes repeated, outdated and broken mentions. The skill name with a trailing space is looked
  // up as written and fails, the closed tab adds nothing, and the tab with an old title is shown
  // under its present one.
  const text = [
    '[MENTION_SKILL:#deploy#] [MENTION_SKILL:#deploy#] [MENTION_SKILL:#deploy #]',
    '[MENTION_TAB:#old title##tab-1#] [MENTION_TAB:#closed##tab-2#]',
    ...[...Object.keys(sizes), 'data', 'missing'].map(
      (name) => `[MENTION_FILE:#${join(directory, name)}##${name}#]`,
    ),
    '[MENTION_FILE:#@terminal(tab-1):/etc/hosts##hosts#] [MENTION_FILE:#@terminal(tab-1):/gone#]',
    '[MENTION_PASS_CHAT:#chat-1##Disk%20alarm#] [MENTION_PASS_CHAT:# chat-1 #] [MENTION_PASS_CHAT:#chat-2##50%#]',
    '[MENTION_PASS_CHAT:#chat-3#] [MENTION_IMAGE:#/a.png##a#]',
  ].join('\n');

  const { enrichedContent, displayContent } = await parse(text, {
    // Returns the references it was given as JSON, which lets the expected text show how they were
    // parsed. It ends with the blank line that separates the blocks.
    passChatMentionResolver: async (references) => `${JSON.stringify(references)}\n\n`,
  });
  assert.equal(displayContent, text);
  const blocks = [
    'USEFUL_SKILL_DETAIL:\nSkill Name: deploy\nSkill Path: /skills/deploy.md\nContent:\nRoll out slowly.',
    'TERMINAL_CONTENT:\nTerminal: db-primary (id=tab-1, type=ssh)\nterminal_status:\n- runtime_state: ready\n' +
      '- tab_still_exists: true\n- reconnectable: true\nTerminal Tab: db-primary (ID: tab-1)\n' +
      '<terminal_content>\n$ uptime of tab-1\n</terminal_content>',
    `FILE_CONTENT:\n<${join(directory, 'fits.conf')}>\n${'x'.repeat(3999)}`,
    'FILE_CONTENT:\n</etc/hosts>\n/etc/hosts of tab-1',
    '[{"sessionId":"chat-1","title":"Disk alarm"},{"sessionId":"chat-2","title":"50%"},{"sessionId":"chat-3"}]',
  ];
  assert.equal(enrichedContent, `${blocks.join('\n\n')}\n\nUSER_REQUEST_IS:\n${text}`);
  // Three mentions failed and were reported; files left out for their size or kind, and the closed
  // tab, cause no warning.
  assert.deepEqual(
    warnings.mock.calls.map(({ arguments: [message] }) => message),
    [
      '[InputParseHelper] Failed to fetch skill: deploy ',
      `[InputParseHelper] Failed to read local file: ${join(directory, 'missing')}`,
      '[InputParseHelper] Failed to read terminal-scoped file: terminal=tab-1 path=/gone',
    ],
  );
});

test('a chat that cannot be prepared leaves a word about it', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { enrichedContent } = await parse('[MENTION_PASS_CHAT:#chat-1#]', {
    passChatMentionResolver: async () => Promise.reject(new Error('disk full')),
  });
  // The failure takes the place of the chat's block, so the model learns of it and the request
  // still follows.
  assert.match(enrichedContent, /^PASS_CHAT_HISTORY_DETAIL:\nFailed to prepare .*\n\nUSER_REQUEST_IS:\n/);
});

test('an inserted request keeps its tag behind the instruction', async () => {
  const options = { userInputTag: USER_INSERTED_INPUT_TAG, userInputInstruction: ' Decide. ' };
  const bodies = [
    await parse('stop', options),
    await parse('stop', { ...options, keepTaggedBodyLiteral: true }),
  ];
  // By default the tag comes first and the instruction stands between it and the text. With
  // keepTaggedBodyLiteral the instruction leads, and the tag stays directly before the text. Both
  // trim the instruction.
  assert.deepEqual(
    bodies.map(({ enrichedContent }) => enrichedContent),
    ['USER_INTERRUPT_INSERTED_REQUEST:\nDecide.\nstop', 'Decide.\n"USER_INTERRUPT_INSERTED_REQUEST:\nstop'],
  );
});

test('images go to a model that takes them, and are named for every other', async (t) => {
  const warnings = t.mock.method(console, 'warn', () => {});
  // The second argument of Buffer.concat sets the total length, and the space after the leading
  // bytes is filled with zeros.
  const png = (size: number) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex')], size);
  const stored: Record<string, Buffer> = {
    small: png(20),
    huge: png(8 * MIB + 1),
    gone: Buffer.alloc(0),
    page: Buffer.from('<html>Not found</html>'),
  };
  const imageAttachmentService = {
    async loadImageBytes(ref: ImageAttachmentRef) {
      const bytes = stored[ref.attachmentId];
      // Plays the store: an unknown id gives undefined, and empty bytes stand for a file that is
      // gone.
      return (
        bytes && { attachment: { ...ref, status: bytes.length ? ref.status : ('missing' as const) }, bytes }
      );
    },
  };
  const input = (...ids: string[]) => ({
    text: 'look',
    images: ids.map((attachmentId) => ({ attachmentId, fileName: `${attachmentId}.png`, sizeBytes: -1 })),
  });

  // HTML under a .png name: the reference is kept and named in the text, but nothing is sent as a
  // picture.
  const misnamed = await parse(input('page'), { modelSupportsImage: true, imageAttachmentService });
  assert.deepEqual(misnamed.modelImages, []);
  assert.match(misnamed.enrichedContent, /not injected as model image inputs\): page\.png$/);

  const seen = await parse(input('small', 'huge', 'gone', 'unknown', ' '), {
    modelSupportsImage: true,
    imageAttachmentService,
  });
  assert.deepEqual(seen.modelImages, [
    { mimeType: 'image/png', dataUrl: `data:image/png;base64,${stored.small!.toString('base64')}` },
  ]);
  // The oversized image remains a ready attachment with its real size, though it is not among the
  // model's images. The unknown and blank ids are gone altogether.
  assert.deepEqual(
    seen.inputImages.map(({ fileName, status, sizeBytes }) => [fileName, status, sizeBytes]),
    [
      ['small.png', 'ready', 20],
      ['huge.png', 'ready', 8 * MIB + 1],
      ['gone.png', 'missing', undefined],
    ],
  );
  // As one picture did reach the model, there is no list of attached images, just the note about
  // the missing one.
  assert.match(
    seen.enrichedContent,
    /look\n\nMissing image attachments \(kept as references only\): gone.png$/,
  );
  // Counts over both calls above.
  assert.equal(warnings.mock.callCount(), 1);

  // Without modelSupportsImage no picture is sent. The limit of 2 keeps the first two in order, so
  // "huge" is not even named, while "gone" appears in both notes.
  const named = await parse(input('small', 'gone', 'huge'), {
    maxImageAttachments: 2,
    imageAttachmentService,
  });
  assert.deepEqual(named.modelImages, []);
  assert.equal(
    named.enrichedContent,
    'USER_REQUEST_IS:\nlook\n\nAttached images (not injected as model image inputs): small.png, gone.png' +
      '\n\nMissing image attachments (kept as references only): gone.png',
  );
});
