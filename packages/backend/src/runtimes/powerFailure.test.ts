/*
 * Checks that what the stores have accepted survives a sudden loss of power, once per file system.
 * Each round writes through several stores and one direct file replacement, cuts the power, then
 * reads it all back through newly opened stores, so nothing can be answered from the memory of the
 * first ones.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lacksDisk, mountDisk } from '@tovrel/testing/mountDisk.ts';
import { replaceFileSoon } from '../util/disk/replaceFile.ts';
import { openServerStores } from './korbackend/openServerStores.ts';

for (const kind of ['xfs', 'ext4'] as const) {
  test(`what the stores have taken is there after a power failure, on ${kind}`, {
    skip: lacksDisk(kind),
  }, async (t) => {
    const disk = mountDisk(t, kind);
    const directory = join(disk.path, 'data');
    // The second round starts on a directory that already holds data, so adding to existing files
    // is covered as well as creating them.
    for (const round of [1, 2]) {
      const stores = openServerStores(directory);
      const { token } = await stores.accessTokenService.createToken(`token ${round}`);
      await stores.commandPolicyService.addRule('denylist', `rm ${round}`);
      await stores.memoryService.appendMemory(`Note ${round}.\n`);
      const { skill } = await stores.skillService.createSkill(`skill ${round}`, 'For a test.', 'Do it.');
      stores.settingsService.setSettings({ recursionLimit: 100 + round });
      await replaceFileSoon(join(directory, 'tabs.json'), `[${round}]`);
      // Nothing is closed or flushed before this, so a write counts as kept from the moment its
      // call has returned or resolved.
      await disk.cutPower();

      const left = openServerStores(directory);
      assert.equal(await left.accessTokenService.nameForToken(token), `token ${round}`);
      // Rules add up over the rounds: 2 in round 2 means that the rule of round 1 has outlived
      // both power cuts.
      assert.equal((await left.commandPolicyService.getLists()).denylist.length, round);
      assert.match(await left.memoryService.readMemory(), new RegExp(`Note ${round}`));
      assert.match(readFileSync(skill.filePath, 'utf8'), /Do it/);
      assert.equal(left.settingsService.getSettings().recursionLimit, 100 + round);
      assert.equal(readFileSync(join(directory, 'tabs.json'), 'utf8'), `[${round}]`);
    }
  });
}
