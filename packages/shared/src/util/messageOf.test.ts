/*
 * Connects to a name that a stubbed lookup resolves to two loopback addresses, and checks that the
 * text made of the error gives both failures in the order of the addresses.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { test } from 'node:test';
import { messageOf } from './messageOf.ts';

test('a connection to a name, none of whose addresses can be reached, tells of each', async () => {
  const addresses = [
    { address: '127.0.0.1', family: 4 },
    { address: '::1', family: 6 },
  ];
  const lookup = (_name: string, _options: object, done: (error: null, found: typeof addresses) => void) =>
    done(null, addresses);
  // Waiting for 'error' itself makes `once` resolve with the event's arguments instead of
  // rejecting.
  const [error] = await once(connect({ host: 'x.test', port: 2, lookup }), 'error');
  // A machine may have no IPv6 at all, which is another reason.
  assert.match(messageOf(error), /^connect ECONNREFUSED 127\.0\.0\.1:2, connect E\w+ ::1:2/);
});
