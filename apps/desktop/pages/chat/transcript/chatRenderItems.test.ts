/*
 * Checks how messages become transcript rows and how those rows are placed, without a DOM. Strings
 * of letters are turned into small sessions, and the resulting rows are written back as compact
 * text, so a case reads as input beside expected output. The last test feeds built rows into the
 * layout functions with fixed heights, which makes its pixel results easy to work out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { buildChatRenderItems, resolveSeamlessOverlayMessages } from './chatRenderItems.ts';
import {
  buildChatVirtualLayout,
  resolveChatScrollAnchorAdjustment,
  resolveChatVirtualRange,
} from './chatVirtualLayout.ts';

/**
 * Each entry is spread over the defaults in `sessionOf`, so it names only what differs from a
 * finished assistant text.
 */
const KINDS: Record<string, Partial<UiMessage>> = {
  u: { role: 'user' },
  t: {},
  s: { streaming: true },
  _: { content: ' \n' },
  c: { type: 'command' },
  r: { type: 'reasoning' },
  n: { type: 'tokens_count', role: 'system' },
  b: { type: 'compaction_boundary', role: 'system' },
  a: { type: 'ask', role: 'system' },
  e: { type: 'error', role: 'system' },
  h: { type: 'alert', role: 'system', metadata: { subToolLevel: 'info' } },
};

/** One message for each letter, whose id is its position. */
function sessionOf(letters: string) {
  const messages = [...letters].map(
    (letter, index): UiMessage => ({
      id: `${index}`,
      role: 'assistant',
      type: 'text',
      content: 'x',
      timestamp: 0,
      ...KINDS[letter],
    }),
  );
  const get = (id: string) => messages[Number(id)];
  // Row building reads through `peek` and the overlay through `get`; both must find the same
  // messages.
  return { messageIds: messages.map(({ id }) => id), messagesById: { get, peek: get } };
}

test('rows: what shows, [what is folded], who has the label* and (what a copy covers)', () => {
  // In `utbt` the boundary leaves the turn open, so only row 3 gets the copy; in `utbu` a user
  // message follows, which ends the turn even while thinking.
  const cases = [
    ['utct', false, 'classic', '0 1* 2 3(123)'],
    ['utct', true, 'classic', '0 1* 2 3'],
    ['utcct', false, 'seamless', '0 1* [23] 4(4)'],
    ['uccu', true, 'seamless', '0 [12]*(12) 3'],
    ['ustu', false, 'classic', '0 1* 2 3'],
    ['urn_', false, 'classic', '0'],
    ['uhr', true, 'classic', '0 2*'],
    ['utbu', true, 'classic', '0 1*(1) 2 3'],
    ['utbt', false, 'classic', '0 1* 2 3*(3)'],
    ['ucace', false, 'seamless', '0 [13]*(13)'],
  ] as const;
  for (const [letters, isThinking, mode, expected] of cases) {
    const rows = buildChatRenderItems(sessionOf(letters), isThinking, mode).map((item) => {
      const name = item.seamlessGroupMessageIds ? `[${item.seamlessGroupMessageIds.join('')}]` : item.id;
      const copy = item.showAssistantGroupCopy ? `(${item.assistantGroupMessageIds.join('')})` : '';
      return name + (item.showAssistantRoleLabel ? '*' : '') + copy;
    });
    assert.equal(rows.join(' '), expected, `${letters} ${mode}`);
  }
});

test('the overlay is the trailing run of questions and errors, through hidden messages', () => {
  // In `uehn` the token count makes the alert no longer last, so as a retry hint it breaks the run
  // before the error is reached.
  for (const [letters, expected] of Object.entries({ uen_an: '14', uat: '', ueh: '12', uehn: '' })) {
    assert.equal(
      resolveSeamlessOverlayMessages(sessionOf(letters))
        .map(({ id }) => id)
        .join(''),
      expected,
      letters,
    );
  }
});

test('the rows near the view are mounted, and only a change above it moves it', () => {
  const items = buildChatRenderItems(sessionOf('u'.repeat(50)), false);
  const heights = new Map(items.map(({ id }) => [id, 100]));
  const layout = buildChatVirtualLayout(items, heights);
  // Overscan widens the view to 400–2100: row 3 ends exactly at 400 and is left out, and row 21
  // starts at 2100.
  assert.deepEqual(resolveChatVirtualRange(layout, 1000, 500), { startIndex: 4, endIndex: 21 });
  assert.deepEqual(resolveChatVirtualRange(layout, 99_000, 500), { startIndex: 49, endIndex: 50 });

  const grown = buildChatVirtualLayout(items, new Map([...heights, ['9', 130]]));
  const indexes = new Map(items.map(({ id }, index) => [id, index]));
  // At 1000 row 9 is just out of view, so row 10 is the anchor and moves by 30; at 999 row 9
  // itself is the anchor and its top stays at 900.
  assert.deepEqual(
    [1000, 999].map((top) => resolveChatScrollAnchorAdjustment(layout, grown, indexes, top)),
    [30, 0],
  );
});
