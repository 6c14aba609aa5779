import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { RuntimeRefit } from './RuntimeRefit.ts';
import { noteTerminalRecoveryEvent } from './terminalRecovery.ts';
import { resolveTerminalSize } from './terminalSize.ts';
import { resolveTerminalWindowsPty } from './windowsPty.ts';

let nextFrame: FrameRequestCallback | undefined;
globalThis.requestAnimationFrame = (callback) => {
  nextFrame = callback;
  return 1;
};
globalThis.cancelAnimationFrame = () => {
  nextFrame = undefined;
};

function emulatorIn(place: { cols: number; rows: number; isShown: boolean }) {
  const done: string[] = [];
  const resizes: PromiseWithResolvers<void>[] = [];
  const term = { cols: 80, rows: 24, clearTextureAtlas: () => done.push('clear'), refresh() {} };
  const refit = new RuntimeRefit({
    term,
    fit: { fit: () => Object.assign(term, place), proposeDimensions: () => place },
    prepare: () => place.isShown,
    resizeBackend({ cols, rows }) {
      done.push(`${cols}x${rows}`);
      resizes.push(Promise.withResolvers());
      return resizes.at(-1)!.promise;
    },
  });
  /** What one refit and its settling do. */
  const fitted = async () => {
    await settled();
    refit.scheduleRuntimeRefit();
    while (nextFrame) {
      const frame = nextFrame;
      nextFrame = undefined;
      frame(0);
    }
    return done.splice(0);
  };
  return { refit, resizes, fitted };
}

test('the host hears of a new size, and again of one that failed unless a newer one followed', async () => {
  const place = { cols: 120, rows: 40, isShown: true };
  const { resizes, fitted } = emulatorIn(place);
  assert.deepEqual([await fitted(), await fitted()], [['120x40'], []]);
  resizes[0]!.reject();
  assert.deepEqual(await fitted(), ['120x40']);
  for (place.cols of [100, 120]) await fitted();
  resizes[1]!.reject();
  assert.deepEqual(await fitted(), []);
});

test('a hidden terminal makes up for recoveries and owed sizes once, when it is shown', async () => {
  noteTerminalRecoveryEvent();
  const place = { cols: 80, rows: 24, isShown: true };
  const { refit, fitted } = emulatorIn(place);
  assert.deepEqual(await fitted(), []);
  place.isShown = false;
  noteTerminalRecoveryEvent();
  refit.owe({ forceBackendResize: true, clearTextureAtlas: false });
  assert.deepEqual(await fitted(), []);
  place.isShown = true;
  assert.deepEqual([await fitted(), await fitted()], [['clear', '80x24'], []]);
});

test('a size is whole and positive', () => {
  assert.deepEqual(resolveTerminalSize({ cols: 100.7, rows: NaN }, { cols: 1, rows: 0.5 }), {
    cols: 100,
    rows: 1,
  });
  assert.deepEqual(resolveTerminalSize(undefined, { cols: 0, rows: Infinity }), { cols: 80, rows: 24 });
});

test('the kind of Windows console follows from the build', () => {
  const hint = (release?: string, os = 'windows') =>
    Object.values(resolveTerminalWindowsPty(os, { release }) ?? {});
  assert.deepEqual(
    [hint('10.0.17763'), hint(' 10.0.18309.1'), hint('ten'), hint(), hint('10.0.22631', 'unix')],
    [['winpty', 17763], ['conpty', 18309], ['winpty', 0], ['winpty', 0], []],
  );
});
