import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, ChatMessageData } from '@tovrel/shared/chat/chatMessages.ts';
import { redactToolCalls } from './redactToolCalls.ts';

const MARKER = '[REDACTED:CREDENTIAL]';
const message = (data: Partial<ChatMessageData>): ChatMessage => ({
  type: 'ai',
  data: { content: '', ...data },
});

test('credentials leave every copy of the arguments', () => {
  const config = { host: 'db', password: 'hunter2222', jumpHost: { passphrase: 'open sesame' } };
  const secret = { action: 'set', name: 'db', value: 's3cret' };
  const given = message({
    tool_calls: [
      { id: 'a', name: 'manage_connection', args: { config } },
      { id: 'b', name: 'manage_secret', args: secret },
      { id: 'c', name: 'ingest', args: { value: 5 } },
    ],
    invalid_tool_calls: [{ id: 'd', name: 'manage_connection', args: '{"password":"hunt' }],
    additional_kwargs: {
      _korvashMessageId: 'm',
      tool_calls: [{ id: 'b', function: { name: 'manage_secret', arguments: JSON.stringify(secret) } }],
      __raw_response: { stream_chunks: ['hunt', 'er2222'] },
    },
  });
  const before = structuredClone(given);

  assert.deepEqual(redactToolCalls(given).data, {
    content: '',
    tool_calls: [
      {
        id: 'a',
        name: 'manage_connection',
        args: { config: { host: 'db', password: MARKER, jumpHost: { passphrase: MARKER } } },
      },
      { id: 'b', name: 'manage_secret', args: { ...secret, value: MARKER } },
      { id: 'c', name: 'ingest', args: { value: 5 } },
    ],
    invalid_tool_calls: [{ id: 'd', name: 'manage_connection', args: MARKER }],
    additional_kwargs: {
      _korvashMessageId: 'm',
      tool_calls: [
        {
          id: 'b',
          function: { name: 'manage_secret', arguments: JSON.stringify({ ...secret, value: MARKER }) },
        },
      ],
    },
  });
  assert.deepEqual(given, before);
});

test('arguments that could not be read leave with the raw response', () => {
  const raw = { __raw_response: { stream_chunks: ['{"value":"hunt', 'er2222'] } };
  const tool_calls = [
    { id: 'a', name: 'manage_secret', args: {}, error: 'The arguments are not a JSON object.' },
  ];
  assert.deepEqual(
    redactToolCalls(message({ tool_calls, additional_kwargs: raw })).data.additional_kwargs,
    {},
  );
});

test('a message without credentials is the same message', () => {
  const command = 'grep "password" /etc/app.conf';
  const harmless = message({ tool_calls: [{ id: 'a', name: 'exec_command', args: { command } }] });
  assert.equal(redactToolCalls(harmless), harmless);
});
