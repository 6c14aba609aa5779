import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isIpv4InCidr } from './remoteAddress.ts';

test('a range that cannot be read admits nobody', () => {
  const matching = ['10.0.0.0/8', '10.0.0.0 / 8', '10.0.0.5', '10.9.9.9/8', '0.0.0.0/0'];
  const others = [
    '10.0.0.6',
    '11.0.0.0/8',
    '10.0.0.0/0x8',
    '10x.0.0.0/8junk',
    '10.0.0.0/',
    '10.0.0.0/33',
    '10.0.0.0/8/0',
    '',
  ];
  assert.deepEqual(
    [...matching, ...others].filter((range) => isIpv4InCidr('10.0.0.5', range)),
    matching,
  );
});
