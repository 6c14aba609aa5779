import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { SessionRecorder } from './SessionRecorder.ts';

test('a cast has its exact form, and asciinema plays it', { skip: lacks('asciinema') }, (t) => {
  const recorder = new SessionRecorder({ now: () => 5999 });
  const id = recorder.start('tab', { title: 'Demo' });
  recorder.out(id, '\x1b[1m你好', 0);
  recorder.out(id, ' world\r\n', 5999 + 1234.5);
  recorder.record(id, 'note', 'here', 7999);
  recorder.resize(id, 100, 40);
  const cast = recorder.exportCast(id);
  assert.equal(
    cast,
    '{"version":2,"width":80,"height":24,"timestamp":5,"title":"Demo"}\n' +
      '[0,"o","\\u001b[1m你好"]\n[1.235,"o"," world\\r\\n"]\n[2,"m","here"]\n[0,"r","100x40"]\n',
  );
  assert.deepEqual(recorder.replay(id, { fromSec: 1, durationSec: 1 }), [
    { t: 0.235, data: ' world\r\n', kind: 'out' },
  ]);

  const HOME = temporaryDirectory(t);
  writeFileSync(join(HOME, 'demo.cast'), cast);
  const played = execFileSync('script', ['-qec', 'asciinema play -s 100 demo.cast', '/dev/null'], {
    cwd: HOME,
    env: { PATH: process.env.PATH, HOME, LANG: 'C.UTF-8' },
    encoding: 'utf8',
  });
  assert.ok(played.includes('\x1b[1m你好 world'), played);
});

test('a recording is bounded by events and by characters', () => {
  for (const limit of [{ eventLimit: 2 }, { characterLimit: 6 }]) {
    const recorder = new SessionRecorder(limit);
    const id = recorder.start('tab');
    recorder.out(id, 'one');
    recorder.out(id, 'two');
    assert.throws(() => recorder.out(id, '3'), /hit event limit/);
    assert.match(recorder.exportCast(id), /"two"\]\n\[\d.*,"m","The recording is full.*\]\n$/);
    assert.equal(recorder.stop(id).events.length, 2);
    assert.throws(() => recorder.stop(id), /already stopped/);
  }
});
