// Checks the direction of imports. Without a TypeScript that it can use, dependency-cruiser reads no file and passes.
import { spawnSync } from 'node:child_process';

const { status, stdout, error } = spawnSync('depcruise', ['packages', 'apps', '--output-type=err-long'], {
  encoding: 'utf8',
  stdio: ['ignore', 'pipe', 'inherit'],
  shell: process.platform === 'win32',
});
if (error) throw error;
console.log(stdout.trim());
if (status !== 0) process.exit(1);
if (!/[1-9]\d* dependencies cruised/.test(stdout)) {
  console.error('dependency-cruiser has read no import: it cannot use the installed TypeScript.');
  process.exit(1);
}
