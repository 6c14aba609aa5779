import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeCindralSettings,
  normalizeNatsSettings,
  normalizeOstrandSettings,
  normalizePellamarSettings,
  normalizeTrelkSettings,
  normalizeWebIntelSettings,
  normalizeZavioSettings,
} from './bridgeBlocks.ts';
import {
  normalizeAlertsSettings,
  normalizeCloudSettings,
  normalizeCostSettings,
  normalizeOncallSettings,
} from './observabilityBlocks.ts';

const mail = { host: 'mail', from: 'ops@example', to: ['a@example'] };
const channel = { name: 'c', enabled: true, type: 'slack' };

const cases: [name: string, normalize: (raw: unknown) => unknown, raw: unknown, expected: unknown][] = [
  [
    'cost',
    normalizeCostSettings,
    {
      modelPrices: { a: { promptPer1M: '2.5', completionPer1M: -1 }, b: 7 },
      budgets: [
        { id: ' x ', capUsd: '25', warnAt: 1.5, period: 'weekly', overAction: 'stop' },
        { id: 'y', capUsd: 1, warnAt: 1, period: 'monthly', model: ' ', overAction: 'deny', note: 'dropped' },
        { id: 'zero', capUsd: 0 },
        { id: 'text', capUsd: 'much' },
        { capUsd: 5 },
        null,
      ],
    },
    {
      modelPrices: { a: { promptPer1M: 2.5, completionPer1M: 0 }, b: { promptPer1M: 0, completionPer1M: 0 } },
      budgets: [
        { id: 'x', period: 'daily', capUsd: 25 },
        { id: 'y', period: 'monthly', capUsd: 1, warnAt: 1, overAction: 'deny' },
      ],
    },
  ],
  [
    'alerts',
    normalizeAlertsSettings,
    {
      channels: [
        { id: 'c', type: 'TEAMS', minSeverity: 'fatal', smtp: { ...mail, to: [' '] } },
        { id: 'c', type: 'smtp', enabled: 0, smtp: { ...mail, port: 70000, secure: 'yes', user: ' u ' } },
        { type: 'slack' },
      ],
    },
    {
      channels: [
        { ...channel, id: 'c' },
        { ...channel, id: 'c', type: 'smtp', smtp: { ...mail, port: 587, secure: false, user: 'u' } },
      ],
    },
  ],
  [
    'on-call',
    normalizeOncallSettings,
    { pagingChannels: [{ id: 'c', type: 'pager', webhookUrl: ' https://hook ', enabled: false }] },
    {
      pagingChannels: [{ ...channel, id: 'c', type: 'webhook', webhookUrl: 'https://hook', enabled: false }],
    },
  ],
  [
    'cloud',
    normalizeCloudSettings,
    { accounts: [{ id: 'a', accountId: ' 12 ', provider: 'other' }, { id: 'b' }] },
    { accounts: [{ id: 'a', provider: 'aws', accountId: '12', name: '12', enabled: true }] },
  ],
  ['Pellamar', normalizePellamarSettings, { serverUrl: '', enabled: false }, { enabled: false }],
  [
    'web intelligence',
    normalizeWebIntelSettings,
    { token: ' t ', autoStart: false, warmupOnInit: 1 },
    { token: 't', enabled: true, autoStart: false, warmupOnInit: false },
  ],
  [
    'event mesh',
    normalizeNatsSettings,
    {
      servers: [' a ', '', 1],
      timeout: '5',
      reconnectTimeWait: -1,
      auth: { token: ' t ', tokenSecretRef: 'r' },
    },
    { enabled: true, servers: ['a'], reconnectTimeWait: -1, auth: { token: ' t ' } },
  ],
  [
    'Cindral',
    normalizeCindralSettings,
    { servers: [], auth: { token: ' t ', tokenSecretRef: 'r' } },
    { enabled: true, autoServe: true, auth: { token: ' t ', tokenSecretRef: 'r' } },
  ],
  [
    'Ostrand',
    normalizeOstrandSettings,
    { autoServe: false, dispatchTimeout: 0, capabilities: ['x '], auth: { token: ' t ', password: ' ' } },
    { enabled: true, autoServe: false, capabilities: ['x'], auth: { token: 't' } },
  ],
  [
    'mesh without credentials',
    normalizeOstrandSettings,
    { auth: { jwt: ' ' } },
    { enabled: true, autoServe: true },
  ],
  ['Trelk', normalizeTrelkSettings, { minSeverity: 'HIGH' }, { enabled: true, minSeverity: 'high' }],
  ['Trelk with a blank', normalizeTrelkSettings, { minSeverity: ' high' }, { enabled: true }],
  ['Zavio', normalizeZavioSettings, { apiKey: 'k', keyLabel: 'l' }, { enabled: true, keyLabel: 'l' }],
];

for (const [name, normalize, raw, expected] of cases) {
  test(`the ${name} block is repaired for good`, () => {
    const block = normalize(raw);
    assert.deepEqual(block, expected);
    assert.deepEqual(normalize(block), expected);
  });
}
