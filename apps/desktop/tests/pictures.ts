// npm run pictures: takes the README's pictures of the real window.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { REPOSITORY } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { column, row, treeOf } from './drivers/layoutSketch.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { openSection } from './drivers/settingsDriver.ts';

/** A web server whose disk is filling, played by shell functions: in its terminal, and for the monitor. */
const MACHINE = String.raw`
timeout() { shift; "$@"; }
df() {
  [ "$1" = -h ] || { cat <<END
Filesystem     1024-blocks      Used Available Capacity Mounted on
/dev/nvme0n1p2    52428800  49283072   3145728      94% /
/dev/nvme1n1      83886080  22020096  61865984      27% /home
/dev/nvme2n1     524288000 222298112 301989888      43% /srv
END
  return; }
  cat <<END
Filesystem      Size  Used Avail Use% Mounted on
/dev/nvme0n1p2   50G   47G  3.1G  94% /
/dev/nvme1n1     80G   21G   59G  27% /home
/dev/nvme2n1    500G  212G  288G  43% /srv
END
}
du() { printf '%s\t%s\n' 44G /var/log/nginx 1.9G /var/log/journal 112M /var/log/apt; }
hostname() { echo web-01; }
awk() { echo 'Debian GNU/Linux 13'; }
uname() { case $1 in -r) echo 6.12.43 ;; -m) echo x86_64 ;; *) echo Linux ;; esac; }
ps() { cat <<END
 1204 www-data S 31.2  422604 nginx            nginx: worker process
  912 redis    S  9.8 3250586 redis-server     /usr/bin/redis-server 127.0.0.1:6379
 2210 app      S  7.1  918528 node             node /srv/app/server.js
  388 root     S  2.4  146800 systemd-journal  /usr/lib/systemd/systemd-journald
END
}
ss() { cat <<END
tcp LISTEN 0 511 0.0.0.0:443 0.0.0.0:* users:(("nginx",pid=1204,fd=6))
tcp LISTEN 0 511 127.0.0.1:6379 0.0.0.0:* users:(("redis-server",pid=912,fd=6))
tcp LISTEN 0 128 0.0.0.0:22 0.0.0.0:* users:(("sshd",pid=731,fd=3))
tcp ESTAB 0 0 10.0.4.11:443 198.51.100.7:51412 users:(("nginx",pid=1204,fd=9))
END
}
cat() {
  case $1 in
    /proc/stat)
      read -r sample busy idle < ~/.counters || sample=0 busy=0 idle=0
      # Each sample adds the next of these shares to the counters.
      set -- 31 36 41 44 49 52 55 58 52 46 41 38 33 29 27 24 26 29 33 30
      shift $((sample++ % 20))
      echo $sample $((busy += $1 * 40)) $((idle += (100 - $1) * 40)) > ~/.counters
      echo "cpu $((busy * 2 / 3)) 0 $((busy / 3)) $idle 0 0 0 0"
      for core in 0 1 2 3; do
        own=$((busy * (7 + core * 2) / 40))
        echo "cpu$core $own 0 0 $(((busy + idle) / 4 - own)) 0 0 0 0"
      done ;;
    /proc/meminfo)
      printf '%s: %s kB\n' MemTotal 16357785 MemFree 2202009 MemAvailable 7549747 Cached 5347737 Buffers 0 ;;
    /proc/net/dev)
      now=$(date +%s%3N)
      printf 'Inter-|\n face |\n'
      echo "eth0: $((now * 1100)) 0 0 0 0 0 0 0 $((now * 602)) 0 0 0 0 0 0 0"
      echo "eth1: $((now * 62)) 0 0 0 0 0 0 0 $((now * 38)) 0 0 0 0 0 0 0" ;;
    /proc/loadavg) echo 1.84 2.31 1.12 2/412 8123 ;;
    /proc/uptime) echo 3564720.11 9000000.00 ;;
    *) command cat "$@" ;;
  esac
}
`;
/**
 * A login shell of bash reads `.bash_profile` and not `.bashrc`, so the functions of `MACHINE`
 * have to be loaded here for the terminal. `String.raw` leaves the backslashes to bash, which
 * turns `\e[32m` into a colour and takes what stands between `\[` and `\]` as having no width. The
 * `clear` keeps earlier output out of the picture.
 */
const LOGIN = String.raw`. ~/.bashrc
PS1='\[\e[32m\]ops@web-01\[\e[0m\]:\[\e[34m\]\w\[\e[0m\]$ '
clear
`;
/** As many as make the monitor's bars a picture. */
const SAMPLES = 24;

/**
 * The scripted model says this whatever the commands print, so the figures must be kept in step
 * with `MACHINE` by hand: 94 % from `df`, 44G and 1.9G from `du`.
 */
const FINDING = `The root disk is at 94 %, and nearly all of it is logs of the web server:

| folder | size |
|---|---|
| \`nginx\` | 44 GB |
| \`journal\` | 1.9 GB |

Rotating its logs now frees most of that.`;

// Nothing is asserted here: the test fails if something it waits for does not appear, and
// otherwise leaves two pictures behind.
test('the pictures of the README', async (t) => {
  // The login shell must be bash, for which the functions and the prompt are written.
  const server = await startSshServer({ users: { ops: '/bin/bash' } });
  t.after(() => server.close());
  // Must be in place before a terminal opens, since a shell reads its start files once. The
  // functions replace programs by name, and `timeout` is among them because the real one would
  // start the real program. The processor load comes from counters kept in `~/.counters`: the
  // first sample has the share 31, adds 1240 to busy and 2760 to idle, and so reads as 31 %. After
  // 20 samples the shares begin again.
  writeFileSync(join(server.homeOf('ops'), '.bashrc'), MACHINE);
  writeFileSync(join(server.homeOf('ops'), '.bash_profile'), LOGIN);
  const { host, port, password } = server;
  // Both names lead to the same server, so the prompt of web-02 reads `ops@web-01` too, and its
  // terminal has to stay in the background.
  const ssh = ['web-01', 'web-02'].map(
    (name) => ({ id: name, name, host, port, username: 'ops', authMethod: 'password', password }) as const,
  );
  const { page, model } = await startDesktop(t, { settings: { ...CHAT_SETTINGS, connections: { ssh } } });
  await page.setViewportSize({ width: 1440, height: 900 });
  // Switching animations off keeps a picture from depending on the moment it is taken. A picture
  // of the same name is overwritten.
  const take = (name: string) =>
    page.screenshot({ path: join(REPOSITORY, 'docs/pictures', `${name}.png`), animations: 'disabled' });
  const run = (command: string) => ({ call: 'exec_command', args: { tabIdOrName: 'web-01', command } });

  await page.evaluate(async () => {
    // `df` and `du` are allowed by rule and run without a question. The `sudo logrotate` command
    // matches none of these rules, so it brings up the "Allow" button waited for below.
    for (const rule of ['df *', 'du *']) await appStore.addCommandPolicyRule('allowlist', rule);
    for (const rule of ['rm -rf *', 'shutdown *']) await appStore.addCommandPolicyRule('denylist', rule);
  });
  const { id } = await ShownTerminal.open(page, 'web-01');
  await ShownTerminal.open(page, 'web-02');
  await page.evaluate(
    async ([tree, id]) => {
      // Started before the chat, so that the history fills while the conversation goes on. web-02
      // was opened last, hence web-01 is made the active tab in both panels.
      await korvash.monitor.start(id, 500);
      appStore.layout.applyTree(tree);
      appStore.layout.setPanelActiveTab('monitor', id);
      appStore.layout.setPanelActiveTab('terminal', id);
    },
    [treeOf(row(['chat', column(['terminal', 'monitor'], [40, 60])], [34, 66])), id] as const,
  );
  // Three turns of the model in the order they are used: `df`, then `du`, then the finding
  // together with a command that needs approval.
  model.expect([run('df -h')]).expect([run('du -sh /var/log/*')]);
  model.expect([FINDING, run('sudo logrotate --force /etc/logrotate.d/nginx')]);
  const chat = chatOf(page);
  await chat.say('Why is the disk of web-01 filling up?');
  // The question stays unanswered, so the picture shows it open and `logrotate` does not run.
  await chat.button('Allow').waitFor();
  await chat.editor.click();
  // Puts the text in at once and does not send it: the picture shows a prompt being written.
  await page.keyboard.insertText('Then check web-02 for the same problem');
  // The state exists because the monitor was started above; the wait is for at least 24 entries in
  // its history.
  await page.waitForFunction(
    ([id, count]) => appStore.getMonitorTerminalState(id)!.cpuHistory.length >= count,
    [id, SAMPLES] as const,
  );
  await chat.frames();
  await take('workspace');

  // Comes after the first picture, which needs the workspace in view.
  await openSection(page, 'Security');
  await take('settings');
});
