/*
 * Tests how a start-up policy is read from environment variables, and how the control service puts
 * policies in force. The service gets a fake adapter that binds no port but logs its starts and
 * stops, so the order of the log shows what the service did and when.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveWsGatewayPolicyFromEnv, type WsGatewayPolicy } from './gatewayPolicy.ts';
import { WebSocketGatewayControlService } from './WebSocketGatewayControlService.ts';

const quietLogger = { info: () => {}, warn: () => {}, error: () => {} };

test('the environment decides the start-up policy', () => {
  const resolve = (env: Record<string, string>, defaultPolicy: WsGatewayPolicy) => {
    const names = { hostVarName: 'HOST', portVarName: 'PORT', enableVarName: 'ENABLE' };
    const { access, port, hostOverride } = resolveWsGatewayPolicyFromEnv({ env, defaultPolicy, ...names });
    return [access, port, hostOverride];
  };
  const internet: WsGatewayPolicy = { access: 'internet', port: 17888 };
  const lan: WsGatewayPolicy = { access: 'lan', port: 17888 };
  const disabled: WsGatewayPolicy = { access: 'disabled', port: 17888 };
  // The switch is trimmed and lower-cased before it is compared, and "off" wins: the host is not
  // even looked at.
  assert.deepEqual(resolve({ ENABLE: ' OFF ', HOST: '1.2.3.4' }, internet), ['disabled', 17888, undefined]);
  // Neither value can be used, so both fall back to the default policy.
  assert.deepEqual(resolve({ ENABLE: 'maybe', PORT: '70000' }, internet), ['internet', 17888, undefined]);
  assert.deepEqual(resolve({ HOST: ' LOCALHOST ', PORT: '8080' }, internet), [
    'localhost',
    8080,
    'LOCALHOST',
  ]);
  // An address that is not loopback keeps a "lan" default as it is; it does not widen it to
  // "internet".
  assert.deepEqual(resolve({ HOST: '0.0.0.0' }, lan), ['lan', 17888, '0.0.0.0']);
  assert.deepEqual(resolve({ ENABLE: 'true' }, disabled), ['localhost', 17888, undefined]);
});

function controlWithLog(options: { failingPort?: number } = {}) {
  const log: string[] = [];
  const control = new WebSocketGatewayControlService({
    logger: quietLogger,
    createAdapter: (host, port, ipFilter) => ({
      start: async () => {
        log.push(`start ${host}:${port} ${ipFilter?.mode ?? 'open'}`);
        if (port === options.failingPort) throw new Error('EADDRINUSE');
      },
      stop: async () => void log.push(`stop ${port}`),
    }),
  });
  return { control, log };
}

test('policies take effect one after another, and the same one twice starts one adapter', async () => {
  const { control, log } = controlWithLog();
  // The port comes as text on purpose: normalizing makes it the number 17889, and the second "lan"
  // policy then equals the state and starts nothing.
  const lan = { access: 'lan', port: '17889' as unknown as number } as const;
  const changes = [lan, lan, { access: 'localhost', port: 17890 } as const];
  const states = await Promise.all(changes.map((policy) => control.applyPolicy(policy)));
  assert.deepEqual(log, ['start 0.0.0.0:17889 lan', 'stop 17889', 'start 127.0.0.1:17890 open']);
  assert.deepEqual(states[2], {
    running: true,
    access: 'localhost',
    port: 17890,
    host: '127.0.0.1',
    allowedCidrs: [],
  });
  // A list with nothing but blanks counts as empty. The refusal must leave the localhost adapter
  // running.
  await assert.rejects(
    control.applyPolicy({ access: 'custom', port: 1, allowedCidrs: [' '] }),
    /requires at least one allowed CIDR/,
  );
  assert.equal(control.getState().running, true);
});

test('a port that cannot be bound reads as not running, and the same policy tries again', async () => {
  const { control, log } = controlWithLog({ failingPort: 5 });
  for (let attempt = 0; attempt < 2; attempt++) {
    assert.equal((await control.applyPolicy({ access: 'internet', port: 5 })).running, false);
  }
  // Two entries are two starts: the failed adapter was not kept, so the second attempt was not
  // taken for a policy already in force, and nothing was stopped.
  assert.equal(log.length, 2);
});
