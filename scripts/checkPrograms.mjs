// Checks that the lock files have the programs for every system that README.md names. npm writes down only what the
// registry has, and leaves out silently what it lacks.
import { root } from './machine.mjs';
import { nodeFolder, readPackages } from './packages.mjs';

const SYSTEMS = ['linux', 'darwin', 'win32'].flatMap((os) => ['x64', 'arm64'].map((cpu) => ({ os, cpu })));

for (const packages of [nodeFolder, root].map((folder) => readPackages('package-lock.json', folder))) {
  for (const [path, { name, optionalDependencies = {} }] of Object.entries(packages)) {
    const programs = Object.keys(optionalDependencies)
      .map((dependency) => packages[`node_modules/${dependency}`])
      .filter((program) => program?.os && program.cpu);
    // A single one is for something that only its system has.
    if (programs.length < 2) continue;
    for (const { os, cpu } of SYSTEMS) {
      if (programs.some((program) => program.os.includes(os) && program.cpu.includes(cpu))) continue;
      console.error(`The lock file lacks the program of ${name ?? path} for ${os} on ${cpu}.`);
      process.exitCode = 1;
    }
  }
}
