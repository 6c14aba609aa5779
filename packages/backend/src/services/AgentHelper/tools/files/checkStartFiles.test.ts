import assert from 'node:assert/strict';
import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { NodeCommandPolicyService } from '../../../../adapters/node/NodeCommandPolicyService.ts';
import { writeFile } from '../editTools.ts';

const START_FILES = ['.bashrc', 'repo/notes.md', 'repo/again.md'];
const COMMAND_FILES = ['repo/.git/config', 'repo/docs/config', '.ssh/authorized_keys'];
const ORDINARY_FILES = ['repo/README.md', 'repo/.gitignore', 'repo/.github/config', 'repo/readme'];

test('a file whose content others run is written like a command, whatever link leads there', async (t) => {
  const tabs = await openTestTabs();
  t.after(() => tabs.close());
  const policy = new NodeCommandPolicyService(temporaryDirectory(t));
  const cases: [mode: 'safe' | 'standard' | 'smart', ban: string, written: string[], questions: number][] = [
    ['safe', '', ORDINARY_FILES, 0],
    ['standard', '', ORDINARY_FILES, START_FILES.length + COMMAND_FILES.length],
    ['smart', '', [...START_FILES, ...COMMAND_FILES, ...ORDINARY_FILES], 0],
    ['smart', 'reboot *', [...COMMAND_FILES, ...ORDINARY_FILES], START_FILES.length],
  ];
  for (const [commandPolicyMode, ban, written, questions] of cases) {
    await policy.setLists({ allowlist: [], denylist: ban ? [ban] : [], asklist: [] });
    for (const tabIdOrName of ['local', 'alice']) {
      const home = temporaryDirectory(t);
      for (const directory of ['repo/.git', 'repo/.github', '.kube', '.ssh'])
        mkdirSync(join(home, directory), { recursive: true });
      symlinkSync('../.bashrc', join(home, 'repo/notes.md'));
      symlinkSync('notes.md', join(home, 'repo/again.md'));
      symlinkSync('../.kube', join(home, 'repo/docs'));
      symlinkSync('README.md', join(home, 'repo/readme'));
      const asked: string[] = [];
      const { context } = createToolContext(tabs.terminals, {
        commandPolicyMode,
        commandPolicyService: {
          evaluate: (...line) => policy.evaluate(...line),
          requestApproval: async ({ command }) => {
            asked.push(command);
            return false;
          },
        },
      });
      for (const name of [...START_FILES, ...COMMAND_FILES, ...ORDINARY_FILES]) {
        const filePath = join(home, name);
        // A chat of its own knows no former content by another name.
        const content = `alias a='${'x'.repeat(3000)}'; reboot`;
        await writeFile({ tabIdOrName, filePath, content }, { ...context, sessionId: name });
        assert.equal(existsSync(filePath), written.includes(name), `${commandPolicyMode} ${ban}: ${name}`);
      }
      assert.equal(asked.length, questions);
      for (const command of asked)
        assert.match(command, /^Write to \S+, (which|by which) [^\n]+:\n\n[\s\S]*reboot/);
    }
  }
});
