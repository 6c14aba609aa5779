import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GatewayConnection } from '../GatewayConnection.ts';
import type { GatewayService } from '../GatewayService.ts';
import { createRequestExecutor } from './createRequestExecutor.ts';

test('a token with scopes calls what they name and nothing else', async () => {
  const execute = createRequestExecutor({} as GatewayService, {});
  const cases: [scopes: string[], method: string, isAllowed: boolean][] = [
    [[], 'settings:set', true],
    [['*'], 'settings:set', true],
    [['gateway:ping'], 'gateway:ping', true],
    [['gateway:ping'], 'gateway:pingAll', false],
    [['terminals:*'], 'terminal:write', true],
    [['terminals:*'], 'filesystem:list', false],
    [['session:*'], 'session:list', true],
    [['session:*'], 'sessions', false],
    [['session'], 'session:list', false],
  ];
  for (const [scopes, method, isAllowed] of cases) {
    const connection = new GatewayConnection({
      isSameMachine: false,
      scopes,
      send: () => {},
      push: () => {},
    });
    const code = await execute({ method, params: {} }, connection).then(
      () => undefined,
      (error: { code?: string }) => error.code,
    );
    assert.equal(code !== 'FORBIDDEN', isAllowed, `${scopes} ${method}`);
  }
});
