// npm start, npm run dev and npm run server: bring the packages and go on in chooseHost.mjs. A fresh clone runs this on
// any Node.js. A "preserver" would not do: npm leaves it out where it is set to run no scripts of packages.
import { isNodeRecent, ownNode, updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

updatePackages(false);
if (isNodeRecent()) await import('./chooseHost.mjs');
// By its name alone, Windows would find the old one.
else await runToEnd(ownNode, [...process.execArgv, ...process.argv.slice(1)]);
