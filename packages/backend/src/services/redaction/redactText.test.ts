import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactText } from './redactText.ts';

// Put together here so that no scanner takes this file for a leak.
const [accessToken, pat, apiKey, awsKey] = ['kors_at_', 'ghp_', 'sk-', 'AKIA'];
const pem = (label: string, body = 'MIIE\n') =>
  `-----BEGIN ${label}PRIVATE KEY-----\n${body}-----END ${label}PRIVATE KEY-----`;
const CREDENTIAL = '[REDACTED:CREDENTIAL]';

test('secrets become markers and everything else stays', () => {
  const json = JSON.stringify({ password: 'hunter2222', user: 'ann' });
  const nested = JSON.stringify({ text: json });
  const cases: [given: unknown, expected: string][] = [
    [`x-${accessToken}${'a'.repeat(40)}-`, 'x-[REDACTED:TOVREL_TOKEN]-'],
    [`${accessToken}${'a'.repeat(15)}`, `${accessToken}${'a'.repeat(15)}`],
    [`${pat}${'A1'.repeat(10)}.`, '[REDACTED:GITHUB_PAT].'],
    [`(${apiKey}proj-${'a_'.repeat(10)})`, '([REDACTED:API_KEY])'],
    [
      `${awsKey}${'A'.repeat(16)} ${awsKey}${'A'.repeat(17)}`,
      `[REDACTED:AWS_KEY] ${awsKey}${'A'.repeat(17)}`,
    ],
    [`${pem('RSA ')} and ${pem('')}`, '[REDACTED:PRIVATE_KEY] and [REDACTED:PRIVATE_KEY]'],
    [JSON.stringify({ key: pem('OPENSSH ') }), '{"key":"[REDACTED:PRIVATE_KEY]"}'],
    [
      `${pem('').slice(0, 28)}${'MIIE'.repeat(16)}\n${'x9+/'.repeat(7)} cut off`,
      '[REDACTED:PRIVATE_KEY] cut off',
    ],
    [
      JSON.stringify({ key: `${pem('').slice(0, 28)}${'MIIE'.repeat(16)}\r\n` }),
      '{"key":"[REDACTED:PRIVATE_KEY]\\r\\n"}',
    ],
    ['password: abcd1234, pwd=abc', `${CREDENTIAL} pwd=abc`],
    ["PassWord = 'abcd1234' rest", `${CREDENTIAL}' rest`],
    ['mytoken=abcd1234', `my${CREDENTIAL}`],
    [`token=${accessToken}${'a'.repeat(40)}`, CREDENTIAL],
    [json, `{"${CREDENTIAL}","user":"ann"}`],
    [nested, `{"text":"{\\"${CREDENTIAL}\\",\\"user\\":\\"ann\\"}"}`],
    [
      JSON.stringify({ text: nested }),
      `{"text":"{\\"text\\":\\"{\\\\\\"${CREDENTIAL}\\\\\\",\\\\\\"user\\\\\\":\\\\\\"ann\\\\\\"}\\"}"}`,
    ],
    [JSON.stringify({ text: '{"pwd":"abcde"}' }), '{"text":"{\\"pwd\\":\\"abcde\\"}"}'],
    ['{"total_tokens": 1234567}', '{"total_tokens": 1234567}'],
    ['psql postgres://app:a:b?c@db:5432/shop', `psql postgres://app:${CREDENTIAL}@db:5432/shop`],
    [
      'redis://:short@cache "http://h:80/@vite/client"',
      `redis://:${CREDENTIAL}@cache "http://h:80/@vite/client"`,
    ],
    [undefined, ''],
    [123, '123'],
  ];
  for (const [given, expected] of cases) assert.equal(redactText(given), expected);
});

test('hostile texts take linear time', () => {
  // Each of these takes minutes when a failed match is tried again from every place.
  const hostile = [
    '-----BEGIN PRIVATE KEY-----',
    '-----BEGIN ',
    'password',
    'password:',
    `password${' '.repeat(50)}`,
    'password\\',
    'token="',
    `${apiKey}-`,
    accessToken!,
    '://a:',
    '://',
    ' ',
    '\\',
  ];
  for (const text of hostile) {
    const long = text.repeat(3_000_000 / text.length);
    redactText(long);
    redactText(`password:${long}`);
  }
});
