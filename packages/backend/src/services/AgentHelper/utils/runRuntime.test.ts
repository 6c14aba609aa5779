/*
 * Checks two pieces of state that a run depends on: how its experimental flags are resolved from
 * locked values and settings, and how SelfCorrectionRuntimeManager keeps instructions and abort
 * controllers per session.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getRunExperimentalFlagsFromSettings, resolveRunExperimentalFlags } from './runExperimentalFlags.ts';
import { SelfCorrectionRuntimeManager } from './SelfCorrectionRuntimeManager.ts';

test('only exact values change a flag, and only complete locked flags count', () => {
  const defaults = getRunExperimentalFlagsFromSettings(undefined);
  // Compares by position, so reordering the default flags breaks this as surely as changing one.
  assert.deepEqual(Object.values(defaults), [true, true, false, true, true]);
  const odd = { experimental: { firstTurnThinkingModelEnabled: 'true', taskFinishGuardEnabled: 0 } };
  assert.deepEqual(getRunExperimentalFlagsFromSettings(odd), defaults);

  const settings = { experimental: { taskFinishGuardEnabled: false } };
  // Takes a single flag out, which is enough to make the locked set count for nothing.
  const { writeStdinActionModelEnabled, ...incomplete } = defaults;
  const resolve = (lockedExperimentalFlags: unknown) =>
    resolveRunExperimentalFlags({ lockedExperimentalFlags }, settings).taskFinishGuardEnabled;
  // The settings say false here, so true can only come from the locked set.
  assert.equal(resolve(defaults), true);
  assert.equal(resolve(incomplete), false);
});

test('the newest audit wins, and nothing survives its session', () => {
  const manager = new SelfCorrectionRuntimeManager();
  const audits = [new AbortController(), new AbortController()];
  for (const audit of audits) manager.addController('s', audit);
  manager.setPendingInstruction('s', { passCount: 24, instruction: 'newer' });
  // Arrives later but from an earlier pass, 16 against 24, so it must not replace the newer
  // instruction.
  manager.setPendingInstruction('s', { passCount: 16, instruction: 'late' });
  assert.equal(manager.consumePendingInstruction('s')?.instruction, 'newer');
  // Reading an instruction also removes it.
  assert.equal(manager.consumePendingInstruction('s'), undefined);

  manager.setPendingInstruction('s', { passCount: 32, instruction: 'unread' });
  manager.clearSession('s');
  assert.ok(audits.every((audit) => audit.signal.aborted));
  assert.equal(manager.consumePendingInstruction('s'), undefined);
});
