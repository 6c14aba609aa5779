// What the commands need of the machine. It may run on a fresh clone and an older Node.js.
import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Machines often install something by themselves soon after their start, and only one installer works at a time. */
const INSTALLER_WAIT_S = 600;
const LISTS_WAIT_S = 60;

export const root = join(fileURLToPath(import.meta.url), '../..');

/** A command that fails ends this process too. */
export function run(command, args) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit' });
  if (error) throw error;
  if (status !== 0) process.exit(status ?? 1);
}

/** Servers stand there, and only root has it on the path. */
export const SERVER_FOLDER = '/usr/sbin';

export function isOnMachine(program) {
  return [...(process.env.PATH ?? '').split(delimiter), SERVER_FOLDER].some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Asks the C library that most Linux systems have, and for which the packages' binaries are made. */
function hasLibrary(name) {
  const { stdout } = spawnSync('/sbin/ldconfig', ['-p'], { encoding: 'utf8' });
  return Boolean(stdout?.includes(`\t${name} (libc6,`));
}

/** Whether the machine has a program, or a library by the name of its file. */
export function isInstalled(name) {
  return name.endsWith('.so') ? hasLibrary(name) : isOnMachine(name);
}

/** Only Linux comes without fonts. */
export function hasFontFor(language) {
  return process.platform !== 'linux' || spawnSync('fc-list', ['--quiet', `:lang=${language}`]).status === 0;
}

/** Installs Debian packages where this process may; answers whether it has. */
export function installPackages(purpose, packages) {
  if (process.getuid?.() !== 0 || !isOnMachine('apt-get')) return false;
  console.log(`Installing ${purpose}: ${packages.join(', ')}`);
  // Nobody may be there to answer a package's questions.
  process.env.DEBIAN_FRONTEND ??= 'noninteractive';
  refreshPackageLists();
  const options = ['-y', '-qq', '--no-install-recommends', '-o', `DPkg::Lock::Timeout=${INSTALLER_WAIT_S}`];
  return spawnSync('apt-get', ['install', ...options, ...packages], { stdio: 'inherit' }).status === 0;
}

/** Unlike an installation, this does not wait by itself. Old lists may do, so the installation has the last word. */
function refreshPackageLists() {
  const update = () => spawnSync('apt-get', ['update', '-qq'], { stdio: 'inherit' }).status === 0;
  for (let waited = 0; !update() && waited < LISTS_WAIT_S; waited += 5) spawnSync('sleep', ['5']);
}
