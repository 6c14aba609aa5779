import assert from 'node:assert/strict';
import { test } from 'node:test';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { runProgram } from './runProgram.ts';

const PATIENT = { timeLimitMs: 60_000 };

test('arguments stay apart, and the child gets its secrets but not those of this process', async (t) => {
  programsOnPath(t, { tool: 'printf "%s|" "$@" "$TOKEN" "$TOVREL_SECRETS_MASTER_KEY"; cat' });
  process.env.TOVREL_SECRETS_MASTER_KEY = 'master';
  t.after(() => delete process.env.TOVREL_SECRETS_MASTER_KEY);
  const output = await runProgram('tool', ['a b', '$(id);'], { ...PATIENT, secrets: { TOKEN: 'é' } });
  assert.equal(output, 'a b|$(id);|é||');
});

test('a program that is missing, fails, floods or hangs fails the run with the reason', async (t) => {
  programsOnPath(t, {
    failing: 'echo "bad key $KEY in 1 place" >&2; exit 3',
    flooding: 'exec yes',
    hanging: "trap '' TERM; exec sleep 600",
  });
  await assert.rejects(runProgram('no-such-tool', [], PATIENT), /no-such-tool could not be started.*ENOENT/);
  await assert.rejects(runProgram('failing', [], { ...PATIENT, secrets: { KEY: 'hunter22', ON: '1' } }), {
    message: 'failing failed (exit 3): bad key [REDACTED] in 1 place',
  });
  await assert.rejects(runProgram('flooding', [], PATIENT), /printed more than 16777216 bytes/);
  await assert.rejects(runProgram('hanging', [], { timeLimitMs: 100 }), /did not end within 100 ms/);
});
