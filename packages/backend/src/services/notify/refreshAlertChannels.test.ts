/*
 * Takes alert channels from their settings to the bodies they send, with a real vault and a fake
 * http function that records each body. One refresh fills the list, then each channel sends the
 * same group, whose texts are full of characters that the formats treat specially.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AlertChannel, AlertGroup } from '@tovrel/shared/operations/alerts.ts';
import type { AlertChannelSettings } from '@tovrel/shared/settings/settings.ts';
import { SecretsVault } from '../secrets/SecretsVault.ts';
import { buildEmail } from './alertPayloads.ts';
import { refreshAlertChannels } from './refreshAlertChannels.ts';

const alert = { fingerprint: 'f', title: 'a*b_c <!here>', severity: 'critical' } as const;
/**
 * The values sit at the limits: 600 characters of detail exceed both cuts, 39 is the longest value
 * that Slack still shows as short, and the label's name is itself a tag.
 */
const GROUP: AlertGroup = {
  ...alert,
  count: 2,
  firstAt: 0,
  lastAt: 1999,
  silenced: false,
  lastAlert: {
    ...alert,
    source: 'up_time',
    detail: '<'.repeat(600),
    labels: { '<b>': '&'.repeat(39) },
    at: 1999,
  },
};

test('each channel that has its secret is built, and writes outside text as its receiver needs it', async () => {
  const vault = new SecretsVault({ masterKey: 'm' });
  vault.set('key', 'SECRET');
  const entry = { id: 'x', name: 'x', enabled: true, secretRef: 'key' };
  // The first three are built. The disabled one is passed over without a log line, and the last
  // three each lack something different and log one reason.
  const entries: AlertChannelSettings[] = [
    { ...entry, type: 'slack' },
    { ...entry, type: 'teams' },
    { ...entry, type: 'telegram', chatId: '7' },
    { ...entry, type: 'slack', enabled: false },
    { ...entry, type: 'slack', secretRef: 'gone' },
    { ...entry, type: 'telegram' },
    { ...entry, type: 'smtp' },
  ];
  const lines: string[] = [];
  const bodies: string[] = [];
  // The old entry must be gone afterwards, which shows that the list is replaced and not extended.
  const channels: AlertChannel[] = [{ name: 'old', send: async () => '' }];
  refreshAlertChannels(channels, {
    vault,
    getSettings: () => ({ alerts: { channels: entries } }),
    log: (line) => lines.push(line),
    async http(_url, { body }) {
      bodies.push(body);
      return { ok: true, status: 200, text: async () => '' };
    },
  });
  assert.deepEqual(lines, [
    '[alerts] channel x skipped — secret "gone" unavailable (vault locked or missing)',
    '[alerts] telegram channel x skipped — bot token or chatId missing',
    '[alerts] smtp channel x skipped — no smtp config',
    '[alerts] 3 channel(s) active',
  ]);
  assert.deepEqual(await Promise.all(channels.map(({ send }) => send(GROUP))), [
    'slack 200',
    'teams 200',
    'telegram 200',
  ]);

  // Each send reaches the http function before its first wait, so the bodies stand in the order of
  // the channels.
  const [slack, teams, telegram] = bodies.map((body) => JSON.parse(body));
  const { title, text, fields } = slack.attachments[0];
  assert.deepEqual([title, text], ['🔥 a*b_c &lt;!here&gt;', '&lt;'.repeat(500)]);
  // Index 4 is the label, after severity, source, count and detail.
  assert.deepEqual(fields[4], { title: '&lt;b&gt;', value: '&amp;'.repeat(39), short: true });
  assert.equal(teams.themeColor, 'c92a2a');
  assert.deepEqual(telegram.text.split('\n').slice(0, 4), [
    '🔥 *a*\\**b_c <!here>*',
    '',
    '*Severity:* CRITICAL',
    '*Source:* up\\_time',
  ]);
  assert.doesNotMatch(buildEmail(GROUP, 'a', ['b']).html, /<!here|<<|><b></);
});
