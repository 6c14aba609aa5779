import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { findProgram } from './lacks.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

/** Gives a shell such as "bash-4.2" the name that it has everywhere, by which the system knows it; answers its path. */
export function placeShell(t: TestContext, shell: string): string {
  const program = findProgram(shell === 'ash' ? 'busybox' : shell);
  assert.ok(program, `This machine has no ${shell}.`);
  const place = join(temporaryDirectory(t), shell.replace(/-?[\d.]+$/, ''));
  symlinkSync(program, place);
  return place;
}
