import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Keeps what is compiled from now on for the next start, most of which is spent compiling. It lies with the
 * installation, because others can write to the temporary directory; where it cannot be written, nothing is kept.
 */
export function keepCompiledCode(): void {
  enableCompileCache(join(import.meta.dirname, '../../../../node_modules/.cache/compiled'));
}
