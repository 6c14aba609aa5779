// Imported before a host: keeps what is compiled for the next start, most of which is spent compiling. It is plain
// JavaScript, so that a start with nothing new does not even load the reader of TypeScript.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// With the installation, because others can write to the temporary directory. Where that fails, nothing is kept.
enableCompileCache(join(import.meta.dirname, '../node_modules/.cache/compiled'));
