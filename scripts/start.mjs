// npm start, npm run dev and npm run server: bring the packages and go on in chooseHost.mjs. A fresh clone runs this on
// any Node.js. A "preserver" would not do: npm leaves it out where it is set to run no scripts of packages.
import { existsSync } from 'node:fs';
import { isNodeRecent, ownNode, updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

updatePackages(false);
// An update may have taken away the Node.js that runs this, and that is to run more.
if (isNodeRecent() && existsSync(process.execPath)) await import('./chooseHost.mjs');
// By its name alone, Windows would find the old one.
else await runToEnd(ownNode, [...process.execArgv, ...process.argv.slice(1)]);
