import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { describeMissingBrowser } from './describeMissingBrowser.ts';

test('the command that installs a browser is the one of the system', (t) => {
  const path = join(temporaryDirectory(t), 'os-release');
  for (const [osRelease, command] of [
    ['PRETTY_NAME="Debian GNU/Linux 13 (trixie)"\nID=debian', 'sudo apt-get install chromium'],
    ['ID=ubuntu\nID_LIKE=debian', 'sudo snap install chromium'],
    ['ID=linuxmint\nID_LIKE="ubuntu debian"', 'sudo apt-get install chromium'],
    ['ID=fedora', 'sudo dnf install chromium'],
    ['ID=manjaro\nID_LIKE=arch', 'sudo pacman -S chromium'],
    ['ID="rocky"\nID_LIKE="rhel centos fedora"', undefined],
  ] as const) {
    writeFileSync(path, osRelease);
    assert.equal(/\(here: (.*)\)/.exec(describeMissingBrowser({}, path))?.[1], command);
  }
});
