import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasMoreThanRights } from './fileSystemEntries.ts';

test('a listing tells what a file would lose to a copy in its place', () => {
  const cases: [listing: string, hasMore: boolean][] = [
    ['-rw-r--r-- 1 root root 3 Jan  1 00:00 plain', false],
    ['-rwxr-x---. 1 root root 3 Jan  1 00:00 labelled', false],
    ['-rw-r--r--    1 root     root             3 Jan  1 00:00 of BusyBox', false],
    ['-rw-rw----+ 1 root root 3 Jan  1 00:00 with an access list', true],
    ['-rw-r--r--@ 1 root root 3 Jan  1 00:00 with attributes of macOS', true],
    ['-rw-r--r-- 12 root root 3 Jan  1 00:00 with other names', true],
    ['Welcome!\n-rwsr-xr-x 1 root root 3 Jan  1 00:00 acting as its owner', true],
    ['', false],
  ];
  for (const [listing, hasMore] of cases) assert.equal(hasMoreThanRights(listing), hasMore, listing);
});
