/*
 * Checks how chat titles show mentions, whole or cut short, and that a long run of unclosed
 * mentions stays plain text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeSessionTitleText, splitMentions } from './mentionText.ts';

test('a title shows its mentions as words, also where it was cut inside one', () => {
  // FILE and IMAGE shrink to the last name of a path, but /etc/nginx/ ends in a separator and
  // stays whole. The escape cut off in %E0%A4%A cannot be decoded, so it is shown as it stands.
  const cases = {
    'ask [MENTION_TAB:#prod-db##ssh-4#] by [MENTION_SKILL:#triage#]': 'ask @prod-db by @triage',
    '[MENTION_FILE:#@terminal(local-9):/var/log/syslog#]': 'syslog',
    '[MENTION_FILE:#/etc/nginx/#] [MENTION_IMAGE:#C:\\shots\\a.png#]': '/etc/nginx/ a.png',
    '[MENTION_PASS_CHAT:#5b1c##Disk%20cleanup#]': '@Pass Chat: Disk cleanup',
    '[MENTION_PASS_CHAT:#5b1c##%E0%A4%A': '@Pass Chat: %E0%A4%A',
    'see [MENTION_TAB:#web-01##ss': 'see @web-01',
    '  ': 'Untitled',
  };
  for (const [title, shown] of Object.entries(cases)) assert.equal(normalizeSessionTitleText(title), shown);
});

test('a text full of mentions without an end is a text', () => {
  // No mention closes on this line, so the first match takes all of it without fields; otherwise
  // each of the 50,000 beginnings would search to the line's end.
  const text = '[MENTION_FILE:#a##b'.repeat(50_000);
  assert.deepEqual(splitMentions(`${text}\n[MENTION_FILE:#c#]`), [
    `${text}\n`,
    { kind: 'FILE', first: 'c', second: undefined },
  ]);
  // Only the beginning is compared, because the second field of a fragment runs on into the next
  // mention up to its #.
  assert.equal(normalizeSessionTitleText(text).slice(0, 4), 'a##b');
});
