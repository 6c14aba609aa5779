import assert from 'node:assert/strict';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  BACKEND_SETTINGS_FILE,
  type DesktopHome,
  UI_SETTINGS_FILE,
} from '@tovrel/testing/desktop/DesktopHome.ts';
import { HOST_MAIN } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';

const NO_GATEWAY = { KORVASH_WS_ENABLE: 'off' };
const SAVED = {
  connections: {
    ssh: [
      { id: 'db', name: 'Database', host: 'db.example.test', port: 22, username: 'ops', password: 'hunter2' },
    ],
  },
};

/** Not even root writes to a read-only file system. */
const READ_ONLY_SETTINGS = `data:text/javascript,
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const write = fs.writeFileSync;
  fs.writeFileSync = (path, ...rest) => {
    if (String(path).includes('-settings.json')) throw new Error('EROFS: read-only file system');
    write(path, ...rest);
  };
  syncBuiltinESMExports();`;

function keptCopy(home: DesktopHome, pattern: RegExp): string {
  const name = readdirSync(home.userDataDir).find((file) => pattern.test(file))!;
  assert.equal(statSync(join(home.userDataDir, name)).mode & 0o777, 0o600);
  return home.read(name);
}

for (const [kind, text] of [
  ['empty', ''],
  ['cut off', '{"themeId": "tovrel-li'],
] as const) {
  test(`a settings file that is ${kind} is kept aside and told of, and the other one stays`, async (t) => {
    const { page, home } = await startDesktop(t, {
      settings: SAVED as never,
      prepare: (home) => home.write(UI_SETTINGS_FILE, text),
    });
    await page.getByText(`${UI_SETTINGS_FILE} could not be read`).waitFor();
    assert.equal(keptCopy(home, /corrupt-\d+$/), text);
    assert.equal((await page.evaluate(() => korvash.settings.get())).connections.ssh[0]?.password, 'hunter2');
  });
}

test("an earlier version's settings are split into the two files, their secrets protected", async (t) => {
  const legacy = { ...SAVED, themeId: 'tovrel-light', recursionLimit: 111 };
  const { page, home } = await startDesktop(t, {
    settings: { recursionLimit: 222 },
    prepare: (home) => home.write('korvash-settings.json', legacy),
  });
  await page.getByText('The settings of an earlier version were taken over').waitFor();
  const [settings, { themeId }] = await page.evaluate(() =>
    Promise.all([korvash.settings.get(), korvash.uiSettings.get()]),
  );
  assert.deepEqual(
    [settings.connections.ssh[0]?.password, settings.recursionLimit, themeId],
    ['hunter2', 222, 'tovrel-light'],
  );
  assert.doesNotMatch(home.read(BACKEND_SETTINGS_FILE), /hunter2/);
  assert.deepEqual(JSON.parse(keptCopy(home, /^korvash-settings\.backup-\d{8}-\d{6}\.json$/)), legacy);
});

test('settings that cannot be written are still read, and a change of them fails and does not count', async (t) => {
  const { page } = await startDesktop(t, {
    settings: SAVED as never,
    env: NO_GATEWAY,
    command: ['--import', READ_ONLY_SETTINGS, HOST_MAIN],
  });
  await page.getByText(`${BACKEND_SETTINGS_FILE} cannot be written`).waitFor();
  await assert.rejects(
    page.evaluate(() => korvash.settings.set({ commandPolicyMode: 'safe' })),
    /EROFS/,
  );
  await assert.rejects(
    page.evaluate(() => korvash.uiSettings.set({ language: 'zh-CN' })),
    /EROFS/,
  );
  const [settings, { language }] = await page.evaluate(() =>
    Promise.all([korvash.settings.get(), korvash.uiSettings.get()]),
  );
  assert.deepEqual(
    [settings.connections.ssh[0]?.password, settings.commandPolicyMode, language],
    ['hunter2', 'smart', 'en'],
  );
});

for (const series of [1, 2, 3, 4]) {
  test(`a host that is killed in the middle of its writes leaves files that open (five times, series ${series})`, async (t) => {
    const desktop = await startDesktop(t, { settings: SAVED as never });
    const { home } = desktop;
    for (let round = 0; round < 5; round++) {
      await desktop.page.evaluate(() => {
        const write = async () => {
          const filler = `${Math.random()}`.repeat(50_000);
          await Promise.all([
            korvash.settings.set({ veldra: { filler } }),
            korvash.uiSettings.set({ monitorEnabledSources: [filler] }),
          ]);
          await write();
        };
        write().catch(() => 'the host is gone');
      });
      await waitFor('a write in progress', () =>
        readdirSync(home.userDataDir).some((name) => name.includes('-settings.json.tmp-')),
      );
      await desktop.restart('SIGKILL');
      assert.equal(
        (await desktop.page.evaluate(() => korvash.settings.get())).connections.ssh[0]?.password,
        'hunter2',
      );
      assert.deepEqual(
        readdirSync(home.userDataDir).filter((name) => name.includes('corrupt')),
        [],
      );
    }
  });
}
