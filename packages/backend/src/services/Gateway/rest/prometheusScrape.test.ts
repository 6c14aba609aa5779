import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { lacks } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { registryFromHostMetrics } from '../../observability/hostMetrics.ts';
import { makeRestCatchAllHandler } from './restOverlay.ts';

interface QueryAnswer {
  data: { result: { metric: { host: string }; value: [at: number, value: string] }[] };
}

test('Prometheus scrapes the metrics route and reads an odd host name as it was', {
  skip: lacks('prometheus'),
}, async (t) => {
  const host = 'a"b\\c\nd} 1 é';
  const registry = registryFromHostMetrics([{ host, metric: 'host_loadAvg1', value: 1.5 }]);
  const handler = makeRestCatchAllHandler({
    isAuthorized: async () => true,
    dispatch: async () => registry.render(),
  });
  const server = createServer(handler).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');

  const directory = temporaryDirectory(t);
  const job = {
    job_name: 'tovrel',
    scrape_interval: '1s',
    metrics_path: '/api/v1/observability/metrics',
    static_configs: [{ targets: [`127.0.0.1:${(server.address() as AddressInfo).port}`] }],
  };
  writeFileSync(join(directory, 'config.yml'), JSON.stringify({ scrape_configs: [job] }));
  const address = `127.0.0.1:${await findFreePort()}`;
  const args = ['--config.file=config.yml', '--storage.tsdb.path=data', `--web.listen-address=${address}`];
  const prometheus = spawn('prometheus', args, { cwd: directory, stdio: 'ignore' });
  const exited = once(prometheus, 'exit');
  try {
    let samples: QueryAnswer['data']['result'] = [];
    while (samples.length === 0) {
      assert.equal(prometheus.exitCode, null);
      await setTimeout(100);
      // Until it has started, it refuses the connection or says that it is not ready.
      const response = await fetch(`http://${address}/api/v1/query?query=tovrel_host_loadAvg1`).catch(
        () => {},
      );
      if (response?.ok) samples = ((await response.json()) as QueryAnswer).data.result;
    }
    assert.deepEqual(
      samples.map(({ metric, value }) => [metric.host, value[1]]),
      [[host, '1.5']],
    );
  } finally {
    prometheus.kill('SIGKILL');
    await exited;
  }
});
