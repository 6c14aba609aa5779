import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SFTP_TRANSFER_PROFILES, SftpAdaptiveTransferTuner } from './SftpAdaptiveTransferTuner.ts';

const HOST = 'alice@host:22';

function createTuner() {
  const tuner = new SftpAdaptiveTransferTuner({
    profiles: DEFAULT_SFTP_TRANSFER_PROFILES,
    preferredProfileId: 'balanced-32x128k',
  });
  /** One transfer of a megabyte; `speed` in bytes per millisecond, 0 for a failure. */
  const transfer = (speed: (id: string) => number, endpoint = HOST) => {
    const { id } = tuner.selectProfile(endpoint, 'upload');
    const bytesPerMs = speed(id);
    if (bytesPerMs === 0) tuner.reportFailure(endpoint, 'upload', id);
    else tuner.reportSuccess(endpoint, 'upload', id, 1_000_000, 1_000_000 / bytesPerMs);
    return id;
  };
  return { tuner, transfer };
}

test('the preferred profile stays while others are tried on every eighth turn, and gives way to a faster one', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const { transfer } = createTuner();
  const speeds: Record<string, number> = {
    'balanced-32x128k': 100,
    'compat-64x32k': 50,
    'wide-16x256k': 200,
  };
  const chosen = Array.from({ length: 24 }, () => {
    t.mock.timers.tick(1);
    return transfer((id) => speeds[id]!);
  });
  const turns = (first: number, last: number) => new Set(chosen.slice(first - 1, last));
  assert.deepEqual(turns(1, 7), new Set(['balanced-32x128k']));
  assert.equal(chosen[7], 'compat-64x32k');
  assert.deepEqual(turns(9, 15), new Set(['balanced-32x128k']));
  assert.equal(chosen[15], 'wide-16x256k');
  assert.deepEqual(turns(17, 23), new Set(['wide-16x256k']));
  assert.equal(chosen[23], 'compat-64x32k');
});

test('a failed profile makes room for an untried one, for this endpoint and direction only', () => {
  const { tuner, transfer } = createTuner();
  assert.equal(
    transfer(() => 0),
    'balanced-32x128k',
  );
  assert.equal(
    transfer(() => 10),
    'compat-64x32k',
  );
  assert.equal(
    transfer(() => 10),
    'compat-64x32k',
  );
  assert.equal(tuner.selectProfile(HOST, 'download').id, 'balanced-32x128k');
  assert.equal(
    transfer(() => 10, 'bob@host:22'),
    'balanced-32x128k',
  );
});
