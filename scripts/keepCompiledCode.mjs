// Imported before a host: keeps what is compiled for the next start, most of which is spent compiling. It is plain
// JavaScript, so that a start with nothing new does not even load the reader of TypeScript.
import module from 'node:module';
import { fileURLToPath } from 'node:url';

// With the installation, because others can write to the temporary directory. Where that fails, and in an old Node.js,
// nothing is kept.
module.enableCompileCache?.(fileURLToPath(new URL('../node_modules/.cache/compiled', import.meta.url)));
