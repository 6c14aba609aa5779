import assert from 'node:assert/strict';
import { linkSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lacksDisk, mountDisk } from '@tovrel/testing/mountDisk.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { FileSystemService } from './FileSystemService.ts';

const contentOf = (name: string) => `new ${name} `.repeat(1000);

for (const kind of ['xfs', 'ext4'] as const) {
  test(`what was saved or moved is whole after a power failure, on ${kind}`, {
    skip: lacksDisk(kind),
  }, async (t) => {
    const { terminals, close } = await openTestTabs();
    t.after(close);
    const disk = mountDisk(t, kind);
    const files = new FileSystemService(terminals);
    const tabs = ['local', 'alice'];
    const pathOf = (tab: string, name: string) => join(disk.path, tab, name);
    const checkAll = async (names: string[]) => {
      await disk.cutPower();
      for (const tab of tabs)
        for (const name of names)
          assert.ok(readFileSync(pathOf(tab, name), 'utf8') === contentOf(name), `${tab} ${name}`);
    };

    const saved = ['earlier', 'linked', 'new'];
    for (const tab of tabs) {
      mkdirSync(join(disk.path, tab));
      for (const name of ['earlier', 'linked']) writeFileSync(pathOf(tab, name), 'old', { flush: true });
      linkSync(pathOf(tab, 'linked'), pathOf(tab, 'other name'));
    }
    const saves = tabs.flatMap((tab) =>
      saved.map((name) => files.writeTextFile(tab, pathOf(tab, name), contentOf(name))),
    );
    await Promise.all(saves);
    await checkAll(saved);

    // A few files are waited for one by one, many along with their whole disk.
    for (const count of [1, 50]) {
      const names = Array.from({ length: count }, (_, index) => `${index} of ${count}`);
      for (const tab of tabs) {
        const directory = temporaryDirectory(t);
        const paths = names.map((name) => join(directory, name));
        for (const [index, path] of paths.entries()) writeFileSync(path, contentOf(names[index]!));
        // Every other one replaces an earlier file.
        for (const name of names.filter((_, index) => index % 2 === 0))
          writeFileSync(pathOf(tab, name), 'old', { flush: true });
        const options = { mode: 'move', overwrite: true };
        await files.transferEntries('local', paths, tab, join(disk.path, tab), options);
        assert.deepEqual(readdirSync(directory), []);
      }
      await checkAll(names);
    }
  });
}
