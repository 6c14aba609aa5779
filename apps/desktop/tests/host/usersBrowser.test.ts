import assert from 'node:assert/strict';
import { execFile, spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { onMac } from '@tovrel/testing/desktop/onMac.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';

await requireDisplay();

/** The windows' browser, and in place of the user's own a note of what that is to open. */
const BROWSER = `case "$*" in *--user-data-dir=*) exec browser "$@" ;; esac
echo "$*" >> "$HOME/handed-on"`;

test("what a Mac hands to the windows' browser reaches the one with the user's own profile, once", async (t) => {
  const desktop = await startDesktop(t, {
    ...onMac,
    display: true,
    env: { TOVREL_BROWSER: 'some-browser' },
    prepare(home) {
      onMac.prepare(home);
      home.install('some-browser', BROWSER);
    },
  });
  const { home, page } = desktop;
  const notes = join(home.path, 'handed-on');
  const handedOn = () => (existsSync(notes) ? readFileSync(notes, 'utf8').split('\n').slice(0, -1) : []);
  /** As the system does it there: the browser that runs is told what to open. */
  const handIn = (...address: string[]) => {
    const profile = `--user-data-dir=${join(home.userDataDir, 'browser')}`;
    return promisify(execFile)('chromium', ['--no-sandbox', profile, ...address], { env: home.environment });
  };
  const expected: string[] = [];
  const reaches = async (address: string) => {
    expected.push(address);
    await waitFor(address, () => handedOn().length >= expected.length);
    assert.deepEqual(handedOn(), expected);
  };

  await handIn('https://example.test/a?b=c&d');
  await reaches('https://example.test/a?b=c&d');
  // A click on the browser's icon.
  await handIn();
  await reaches('chrome://newtab/');

  // Once the user's own runs it has another icon, and a click on this one means our windows.
  const program = join(home.path, '.programs/some-browser');
  const usersOwn = spawn('sleep', ['1000'], { argv0: program });
  t.after(() => usersOwn.kill());
  await handIn();
  // What a page opens is nobody's wish. In an empty frame the browser's own way to do that is still there.
  await page.evaluate(() => void document.body.appendChild(document.createElement('iframe')));
  const session = await page.context().newCDPSession(page);
  await session.send('Runtime.evaluate', {
    expression: `opened = frames[0].open('https://example.test/from-a-page')`,
    userGesture: true,
  });
  await waitFor('the end of that window', () => page.evaluate('opened.closed'));
  await handIn('https://example.test/last');
  await reaches('https://example.test/last');
});
