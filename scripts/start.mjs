// npm start and npm run dev: bring the packages and go on in chooseHost.mjs. A fresh clone runs this on any Node.js.
import { updatePackages } from './packages.mjs';
import { runToEnd } from './runToEnd.mjs';

if (updatePackages()) {
  // In the installed Node.js, which npm puts first on the path.
  await runToEnd('node', [...process.execArgv, ...process.argv.slice(1)]);
} else {
  await import('./chooseHost.mjs');
}
