// npm run bench -- NAME: runs one measurement; without a name it lists them.
import { spawn } from 'node:child_process';
import { existsSync, globSync } from 'node:fs';
import { basename } from 'node:path';

const [name, ...rest] = process.argv.slice(2);
const file = `bench/${name}.bench.ts`;
if (!name || !existsSync(file)) {
  const names = globSync('bench/*.bench.ts').map((path) => basename(path, '.bench.ts'));
  console.error(`Usage: npm run bench -- NAME, with NAME one of: ${names.sort().join(', ')}`);
  process.exit(1);
}
const child = spawn(process.execPath, ['--expose-gc', file, ...rest], { stdio: 'inherit' });
child.on('exit', (code) => process.exit(code ?? 1));
