/*
 * Drives a real bash tab, once local and once remote, and checks which program is named while the
 * keys move from the tab's own shell to a nested one, an SSH login and script. Each step waits for
 * the screen to show the expected end before it asks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openShellTab, until } from '@tovrel/testing/openShellTab.ts';

for (const isRemote of [false, true]) {
  test(`a program that leads out of a shell's own machine is named, ${isRemote ? 'remote' : 'local'}`, async (t) => {
    const other = await startSshServer();
    t.after(() => other.close());
    const { service, screen } = await openShellTab(t, { shell: 'bash', isRemote });
    const holder = async () => (await service.getKeyHolder('tab'))?.program;
    const type = async (keys: string, shown: RegExp) => {
      service.write('tab', keys);
      await until(() => shown.test(screen().trimEnd()));
    };
    assert.equal(await holder(), undefined);

    await type('bash --norc\r', /bash-[\d.]+[$#]$/);
    // A shell started within the tab's own is still the user's, so nothing is named.
    assert.equal(await holder(), undefined);
    await type('exit\r', /exit\n.*[$#]$/);

    const where = `-p ${other.port} alice@${other.host}`;
    const login = `ssh -o StrictHostKeyChecking=no ${where}`;
    await type(`clear; alias db='${login}'\r`, /^.*[$#]$/);
    // Through the alias the typed line says only db: a local tab still learns the destination, a
    // remote one just the program. Typed in full, the line tells it for both.
    for (const [typed, told] of [
      ['db', isRemote ? 'ssh' : `ssh ${where}`],
      [login, `ssh ${where}`],
    ]) {
      await type(`clear; ${typed}\r`, /password:$/);
      await type(`${other.password}\r`, /password:\s+(?:.*\n)*.*[$#]$/);
      assert.equal(await holder(), told);
      await type('exit\r', /closed\.\s+.*[$#]$/);
    }

    await type('script -qc sh /dev/null\r', /null\s+[$#]$/);
    assert.equal(await holder(), 'script');
    await type('exit\r', /exit\s+.*[$#]$/);
    assert.equal(await holder(), undefined);
  });
}
