// npm run bench -- NAME: runs one measurement; without a name it lists them.
import { existsSync, globSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { runInOwnHome } from './runInOwnHome.mjs';

/** The first sentence of the comment that heads the file. */
function describe(path) {
  const [comment] = readFileSync(path, 'utf8').split(/^import /m, 1);
  const text = comment
    .replaceAll(/^[/* ]+/gm, '')
    .replaceAll('\n', ' ')
    .trim();
  return text.split(/(?<=[.?]) /, 1)[0];
}

const [name, ...rest] = process.argv.slice(2);
const file = `bench/${name}.bench.ts`;
if (name && existsSync(file)) {
  await runInOwnHome(['--expose-gc', file, ...rest]);
} else {
  if (name) console.log(`There is no ${file}.`);
  console.log('npm run bench -- NAME measures one of these:');
  for (const path of globSync('bench/*.bench.ts').sort()) {
    console.log(`\n${basename(path, '.bench.ts')}\n  ${describe(path)}`);
  }
  process.exitCode = name ? 1 : 0;
}
