/*
 * Checks the folding of raw sockets into rows end to end: sample text of ss, netstat and lsof goes
 * through its real parser, and the entries then go through aggregateSocketEntries. The first test
 * feeds one machine in three formats and expects nearly the same rows from each. The other two use
 * short ss lines to pin how a connection chooses its listener and which rows survive the limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { aggregateSocketEntries } from './aggregateSocketEntries.ts';
import { parseLinuxSocketEntries } from './linuxSockets.ts';
import { parseMacLsofOutput } from './parseMacLsofOutput.ts';

/** One web server with three connections, a name server and an outgoing connection, as each tool shows them. */
const SS = `
tcp   ESTAB     0 0          10.0.0.4:8080     10.0.0.7:50312 users:(("web",pid=42,fd=9))
udp   UNCONN    0 0     127.0.0.53%lo:53        0.0.0.0:*     users:(("dns",pid=7,fd=12),("dns",pid=8,fd=12))
tcp   LISTEN    0 511          0.0.0.0:8080     0.0.0.0:*     users:(("web",pid=42,fd=6))
tcp   ESTAB     0 0          10.0.0.4:8080     10.0.0.7:50313 users:(("web",pid=42,fd=10))
tcp   ESTAB     0 0      [2001:db8::4]:8080 [2001:db8::7]:999 users:(("web",pid=42,fd=11))
tcp   TIME-WAIT 0 0          10.0.0.4:40000    10.0.0.9:5432
broken line
`;
/**
 * The parser knows this format by its first words. IPv6 ends carry no brackets, so the port is
 * what follows the last colon, and the udp line has an empty state column, which moves its owner
 * one field to the left.
 */
const NETSTAT = `Active Internet connections (servers and established)
Proto Recv-Q Send-Q Local Address           Foreign Address         State       PID/Program name
tcp        0      0 0.0.0.0:8080            0.0.0.0:*               LISTEN      42/web
tcp        0      0 10.0.0.4:8080           10.0.0.7:50312          ESTABLISHED 42/web
tcp        0      0 10.0.0.4:8080           10.0.0.7:50313          ESTABLISHED 42/web
tcp6       0      0 2001:db8::4:8080        2001:db8::7:999         ESTABLISHED 42/web
tcp        0      0 10.0.0.4:40000          10.0.0.9:5432           TIME_WAIT   -
udp        0      0 127.0.0.53%lo:53        0.0.0.0:*                           7/dns
`;
/**
 * Descriptor 12 of process 42 has a protocol but no name line, so it yields no entry. The TQR and
 * TQS lines are passed over, as only TST carries a state, and process 9 has no c line, so its row
 * has a pid but no process name.
 */
const LSOF = `p42\ncweb\nLwww\nf6\nPTCP\nn*:8080\nTST=LISTEN\nTQR=0\nTQS=0
f9\nPTCP\nn10.0.0.4:8080->10.0.0.7:50312\nTST=ESTABLISHED
f10\nPTCP\nn10.0.0.4:8080->10.0.0.7:50313\nTST=ESTABLISHED
f11\nPTCP\nn[2001:db8::4]:8080->[2001:db8::7]:999\nTST=ESTABLISHED
f12\nPTCP
p7\ncdns\nLroot\nf12\nPUDP\nn127.0.0.53%lo:53
p9\nf3\nPTCP\nn10.0.0.4:40000->10.0.0.9:5432\nTST=TIME_WAIT`;

test('the connections of a server count with its listener, whichever tool lists them', async () => {
  const web = { protocol: 'tcp', localPort: 8080, isListening: true, pid: 42, processName: 'web' };
  const dns = { protocol: 'udp', localAddress: '127.0.0.53%lo', localPort: 53, isListening: true, pid: 7 };
  const client = { protocol: 'tcp', localAddress: '10.0.0.4', localPort: 40000, isListening: false };
  const counts = (remoteHostCount: number, connectionCount = remoteHostCount) => ({
    remoteHostCount,
    connectionCount,
  });
  const rows = async (entries: ReturnType<typeof parseLinuxSocketEntries>) =>
    aggregateSocketEntries(await entries);

  assert.deepEqual(await rows(parseLinuxSocketEntries(SS)), [
    { ...web, localAddress: '0.0.0.0', state: 'ESTAB', ...counts(2, 3) },
    { ...dns, processName: 'dns', state: 'UNCONN', ...counts(0) },
    { ...client, state: 'TIME-WAIT', ...counts(1) },
  ]);
  assert.deepEqual(await rows(parseLinuxSocketEntries(NETSTAT)), [
    { ...web, localAddress: '0.0.0.0', state: 'ESTABLISHED', ...counts(2, 3) },
    { ...dns, processName: 'dns', state: 'LISTEN', ...counts(0) },
    { ...client, state: 'TIME_WAIT', ...counts(1) },
  ]);
  assert.deepEqual(await rows(parseMacLsofOutput(LSOF)), [
    { ...web, localAddress: '*', state: 'ESTABLISHED', user: 'www', ...counts(2, 3) },
    { ...dns, processName: 'dns', state: 'LISTEN', user: 'root', ...counts(0) },
    { ...client, pid: 9, state: 'TIME_WAIT', ...counts(1) },
  ]);
});

test('a connection goes to the listener on its own address before the one on all addresses', async () => {
  const lines = [
    'tcp LISTEN 0 9 *:443 *:* users:(("web",pid=1,fd=1))',
    'tcp LISTEN 0 9 10.0.0.4:443 0.0.0.0:* users:(("web",pid=1,fd=2))',
    'tcp ESTAB 0 0 10.0.0.4:443 10.0.0.7:1 users:(("web",pid=1,fd=3))',
    'tcp ESTAB 0 0 10.0.0.5:443 10.0.0.7:2 users:(("web",pid=1,fd=4))',
    'tcp ESTAB 0 0 10.0.0.5:443 10.0.0.7:3 users:(("web",pid=1,fd=5))',
    // A child of the server has another pid.
    'tcp ESTAB 0 0 10.0.0.4:443 10.0.0.7:4 users:(("web",pid=2,fd=3))',
  ];
  const rows = await aggregateSocketEntries(await parseLinuxSocketEntries(lines.join('\n')));
  assert.deepEqual(
    rows.map(({ localAddress, pid, connectionCount }) => [localAddress, pid, connectionCount]),
    [
      ['*', 1, 2],
      ['10.0.0.4', 1, 1],
      ['10.0.0.4', 2, 1],
    ],
  );
});

test('of many sockets the listeners and the largest groups stay', async () => {
  const clients = Array.from(
    { length: 40 },
    (_, index) => `tcp ESTAB 0 0 10.0.0.4:${5000 - index} 10.0.0.9:1`,
  );
  const busiest = 'tcp ESTAB 0 0 10.0.0.4:9999 10.0.0.9:2';
  const listener = 'tcp LISTEN 0 0 127.0.0.1:7000 0.0.0.0:*';
  const text = [...clients, busiest, busiest, listener].join('\n');
  const ports = (await aggregateSocketEntries(await parseLinuxSocketEntries(text))).map(
    (row) => row.localPort,
  );
  // Forty-two groups compete for 24 rows. The listener leads though it has no connections, port
  // 9999 follows with two, and the 22 places left go to the lowest ports among equals, 4961 to
  // 4982.
  assert.deepEqual(ports, [7000, 9999, ...Array.from({ length: 22 }, (_, index) => 4961 + index)]);
});
