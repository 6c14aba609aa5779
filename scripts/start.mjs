// npm start, npm run dev and npm run server: bring the packages and go on in chooseHost.mjs. A fresh clone runs this on
// any Node.js. A "preserver" would not do: npm leaves it out where it is set to run no scripts of packages.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { chooseNode } from './chooseNode.mjs';
import { root } from './machine.mjs';
import { isNodeRecent, updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

updatePackages(false);
// An update may have taken away the Node.js that runs this, and that is to run more.
if (isNodeRecent() && existsSync(process.execPath)) await import('./chooseHost.mjs');
else {
  const host = join(root, 'scripts/chooseHost.mjs');
  // By its name alone, Windows would find the old one.
  await runToEnd(chooseNode(false), [...process.execArgv, host, ...process.argv.slice(2)]);
}
