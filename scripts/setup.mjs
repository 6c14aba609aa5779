// node scripts/setup.mjs [--start | --test-programs] [SCRIPT ARGUMENT …]: brings what npm test and its like need, and
// goes on in the script. With "--start" it leaves out what only developers need. It may run on a fresh clone and an
// older Node.js, so it uses nothing but Node's own modules.
import { chooseNode } from './chooseNode.mjs';
import { hasFontFor, installPackages, isInstalled } from './machine.mjs';
import { updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

/** Programs and libraries that tests use, with the Debian package that brings each. */
const TEST_PROGRAMS = {
  busybox: 'busybox',
  asciinema: 'asciinema',
  chromium: 'chromium',
  curl: 'curl',
  fish: 'fish',
  fzf: 'fzf',
  haproxy: 'haproxy',
  'libnss_wrapper.so': 'libnss-wrapper',
  less: 'less',
  'mkfs.xfs': 'xfsprogs',
  mksh: 'mksh',
  openbox: 'openbox',
  'nats-server': 'nats-server',
  nginx: 'nginx-light',
  openssl: 'openssl',
  prlimit: 'util-linux',
  puttygen: 'putty-tools',
  python3: 'python3',
  prometheus: 'prometheus',
  promtool: 'prometheus',
  ps: 'procps',
  'redis-server': 'redis-server',
  rsync: 'rsync',
  screen: 'screen',
  script: 'bsdutils',
  setxkbmap: 'x11-xkb-utils',
  socat: 'socat',
  ss: 'iproute2',
  sshd: 'openssh-server',
  ssh: 'openssh-client',
  sshfs: 'sshfs',
  tcsh: 'tcsh',
  sqlite3: 'sqlite3',
  tmux: 'tmux',
  vim: 'vim',
  xdotool: 'xdotool',
  xprop: 'x11-utils',
  Xvfb: 'xvfb',
  zsh: 'zsh',
};

/** Languages whose texts the pages draw in a font of the system, with the Debian package that brings one. */
const TEST_FONTS = { en: 'fonts-dejavu-core', 'zh-cn': 'fonts-noto-cjk' };

/** What cannot be installed keeps ordinary users from the tests that need it; root is to have them all. */
function installTestPrograms() {
  const missing = [
    ...Object.entries(TEST_PROGRAMS).filter(([name]) => !isInstalled(name)),
    ...Object.entries(TEST_FONTS)
      .filter(([language]) => !hasFontFor(language))
      .map(([language, debianPackage]) => [`a font for ${language}`, debianPackage]),
  ];
  if (missing.length === 0) return;
  const packages = [...new Set(missing.map(([, debianPackage]) => debianPackage))];
  if (installPackages('what the tests need', packages)) return;
  console.error(
    `Some tests need what this machine lacks: ${missing.map(([name]) => name).join(', ')}.\n` +
      `On Debian or Ubuntu: sudo apt-get install ${packages.join(' ')}`,
  );
  if (process.getuid?.() === 0) process.exit(1);
  console.error('Going on without these tests.');
}

const args = process.argv.slice(2);
const purpose = args[0]?.startsWith('--') ? args.shift() : undefined;
const forDevelopers = purpose !== '--start';
updatePackages(forDevelopers);
if (purpose === '--test-programs') installTestPrograms();
// By its name alone, the shell of npm's script would find the Node.js that it has found before.
if (args.length > 0) await runToEnd(chooseNode(forDevelopers), args);
