// npm run pictures: takes the README's pictures of the real window.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { REPOSITORY } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { openSection } from './drivers/settingsDriver.ts';

/** A web server whose disk is filling, played by shell functions. */
const PROFILE = String.raw`
PS1='\[\e[32m\]ops@web-01\[\e[0m\]:\[\e[34m\]\w\[\e[0m\]$ '
df() { cat <<END
Filesystem      Size  Used Avail Use% Mounted on
/dev/nvme0n1p2   80G   21G   59G  27% /
/dev/nvme1n1     50G   47G  3.1G  94% /var/log
/dev/nvme2n1    500G  212G  288G  43% /srv
END
}
du() { printf '%s\t%s\n' 112M /var/log/apt 1.9G /var/log/journal 44G /var/log/nginx; }
clear
`;

const FINDING = `**/var/log** is at 94 %, and nearly all of it is the web server's:

| folder | size |
|---|---|
| \`nginx\` | 44 GB |
| \`journal\` | 1.9 GB |

Rotating its logs now frees most of that.`;

test('the pictures of the README', async (t) => {
  const server = await startSshServer({ users: { ops: '/bin/bash' } });
  t.after(() => server.close());
  writeFileSync(join(server.homeOf('ops'), '.bash_profile'), PROFILE);
  const { host, port, password } = server;
  const ssh = [
    { id: 'web', name: 'web-01', host, port, username: 'ops', authMethod: 'password', password } as const,
  ];
  const { page, model } = await startDesktop(t, { settings: { ...CHAT_SETTINGS, connections: { ssh } } });
  await page.setViewportSize({ width: 1280, height: 720 });
  const take = (name: string) =>
    page.screenshot({ path: join(REPOSITORY, 'docs/pictures', `${name}.png`), animations: 'disabled' });
  const run = (command: string) => ({ call: 'exec_command', args: { tabIdOrName: 'web-01', command } });

  await page.evaluate(async () => {
    for (const rule of ['df *', 'du *']) await appStore.addCommandPolicyRule('allowlist', rule);
    for (const rule of ['rm -rf *', 'shutdown *']) await appStore.addCommandPolicyRule('denylist', rule);
  });
  await ShownTerminal.open(page, 'web');
  model.expect([run('df -h')]).expect([run('du -sh /var/log/*')]);
  model.expect([FINDING, run('sudo logrotate --force /etc/logrotate.d/nginx')]);
  const chat = chatOf(page);
  await chat.say('Why is the disk of web-01 filling up?');
  await chat.button('Allow').waitFor();
  await chat.frames();
  await take('workspace');

  await openSection(page, 'Security');
  await take('settings');
});
