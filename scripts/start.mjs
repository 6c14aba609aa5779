// npm start and npm run dev: bring the packages and go on in chooseHost.mjs. A fresh clone runs this on any Node.js.
import { join } from 'node:path';
import { root } from './machine.mjs';
import { updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

if (updatePackages()) {
  // In the Node.js that has just been installed. By its name alone, Windows would find the old one.
  const node = join(root, 'node_modules/node/bin', process.platform === 'win32' ? 'node.exe' : 'node');
  await runToEnd(node, [...process.execArgv, ...process.argv.slice(1)]);
} else {
  await import('./chooseHost.mjs');
}
