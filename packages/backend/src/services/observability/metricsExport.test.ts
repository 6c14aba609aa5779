/*
 * Follows ledger points into both export formats, the Prometheus text and the OTLP push, and
 * checks how the OTLP settings are read. One sample registry with awkward values serves both
 * formats. The push test talks to a real HTTP server on the loopback address, while the text test
 * needs `promtool` and is skipped where that is lacking.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { assertOtlp } from '@tovrel/testing/observability/assertOtlp.ts';
import { MetricsLedger } from '../sre/MetricsLedger.ts';
import { buildHostMetricsRegistry } from './hostMetrics.ts';
import { OtelExporter } from './OtelExporter.ts';
import { readOtlpSettings } from './otlpSettings.ts';
import { PrometheusRegistry } from './PrometheusRegistry.ts';

function sampleRegistry(): PrometheusRegistry {
  const ledger = new MetricsLedger();
  // The second point of `local` replaces the first as a whole: `loadAvg1` is missing from the
  // expected text although no later point carries it. The NaN is left out, and the odd host name
  // brings a quote, a backslash and a line break to escape.
  ledger.recordPoint({ host: 'local', at: 1, cpuUsagePercent: 99, loadAvg1: 1 });
  ledger.recordPoint({ host: 'local', at: 2, cpuUsagePercent: 12.5, uptimeSeconds: Number.NaN });
  ledger.recordPoint({ host: 'a"b\\c\nd} 1 é', at: 2, cpuUsagePercent: 1e-7 });
  const registry = buildHostMetricsRegistry(ledger);
  registry.counter('runs_total', 'Runs\\\nso far', 3, { zone: 1, host: true });
  // An infinite value leaves the text with help and type lines but no sample, and the push without
  // the metric.
  registry.gauge('broken', 'No value', Number.POSITIVE_INFINITY);
  return registry;
}

test('the exposition holds the latest values, and promtool objects only to the capitals in the names', {
  skip: lacks('promtool'),
}, () => {
  const exposition = sampleRegistry().render();
  assert.equal(
    exposition,
    String.raw`# HELP tovrel_broken No value
# TYPE tovrel_broken gauge
# HELP tovrel_host_cpuUsagePercent Tovrel host metric host_cpuUsagePercent
# TYPE tovrel_host_cpuUsagePercent gauge
tovrel_host_cpuUsagePercent{host="local"} 12.5
tovrel_host_cpuUsagePercent{host="a\"b\\c\nd} 1 é"} 1e-7
# HELP tovrel_runs_total Runs\\\nso far
# TYPE tovrel_runs_total counter
tovrel_runs_total{host="true",zone="1"} 3
`,
  );
  const { stderr } = spawnSync('promtool', ['check', 'metrics'], { input: exposition, encoding: 'utf8' });
  // Anchored at both ends and limited to one line, so a second complaint of any kind fails the
  // test.
  assert.match(stderr, /^tovrel_host_cpuUsagePercent [^\n]*camelCase'\n$/);
  assert.equal(new PrometheusRegistry().render(), '');
});

test('names that Prometheus would refuse are refused', () => {
  const registry = new PrometheusRegistry();
  assert.throws(() => registry.gauge('1st', 'help', 1), { message: 'invalid metric name: 1st' });
  assert.throws(() => registry.has('a b'), { message: 'invalid metric name: a b' });
  assert.throws(() => registry.gauge('up', '', 1), { message: 'metric tovrel_up needs help text' });
  assert.throws(
    () => new PrometheusRegistry({ prefix: 'a-b' }).gauge('up', 'help', 1),
    /invalid metric name: a-b_up/,
  );
  // Unlike a metric name, a bad label name gets past `gauge` and is refused only by `render`.
  registry.gauge('up', 'help', 1, { 'a:b': 1 });
  assert.throws(() => registry.render(), { message: 'invalid label name: a:b' });
});

test("a push is a request by OTLP's own definitions, and only an answer is remembered", async (t) => {
  let body = '';
  const collector = createServer(async (request, response) => {
    body = await text(request);
    // The 503 is given only for the right content type, so the status expected below proves the
    // header too. Closing the connection makes the next push open a new one, which the handler
    // added later depends on.
    response
      .writeHead(request.headers['content-type'] === 'application/json' ? 503 : 415, { connection: 'close' })
      .end();
  }).listen(0, '127.0.0.1');
  t.after(() => collector.close());
  await once(collector, 'listening');
  // The fraction is cut off: 1700000000123.7 becomes 1700000000123, and six zeros make it
  // nanoseconds.
  const now = 1_700_000_000_123.7;
  const endpoint = `http://127.0.0.1:${(collector.address() as AddressInfo).port}/v1/metrics`;
  const exporter = new OtelExporter({ endpoint, now: () => now });
  assert.deepEqual(await exporter.push(sampleRegistry()), { ok: false, status: 503 });
  assertOtlp('metrics', body);
  // Shows that the check can fail, since otherwise its passing above would prove nothing.
  assert.throws(() => assertOtlp('metrics', body.replace('asDouble', 'asFloat')));

  const [{ resource, scopeMetrics }] = JSON.parse(body).resourceMetrics;
  assert.deepEqual(resource.attributes, [{ key: 'service.name', value: { stringValue: 'tovrel' } }]);
  // `others` is empty because the infinite gauge is not sent. The two points of `cpu` are the two
  // hosts.
  const [cpu, runs, ...others] = scopeMetrics[0].metrics;
  assert.deepEqual([cpu.gauge.dataPoints.length, others], [2, []]);
  // Sorted by key, although the sample gives `zone` first.
  const attributes = [
    { key: 'host', value: { boolValue: true } },
    { key: 'zone', value: { doubleValue: 1 } },
  ];
  assert.deepEqual(runs.sum, {
    dataPoints: [{ attributes, timeUnixNano: '1700000000123000000', asDouble: 3 }],
    aggregationTemporality: 2,
    isMonotonic: true,
  });

  // From here on a push gets no answer, so it rejects and `last` still tells of the 503.
  collector.on('connection', (socket) => socket.destroy());
  await assert.rejects(exporter.push(sampleRegistry()));
  assert.deepEqual(exporter.last(), { ok: false, status: 503, at: now });
});

test('the first endpoint variable decides even when it is empty, and a useless interval is 30 seconds', () => {
  const env = { TOVREL_OTLP_METRICS_ENDPOINT: 'second' };
  // `??` passes over undefined but not over an empty text, so the third case ends without settings
  // although the second variable is set.
  const endpoints = [undefined, 'first', ''].map(
    (first) => readOtlpSettings({ ...env, OTEL_EXPORTER_OTLP_ENDPOINT: first })?.endpoint,
  );
  assert.deepEqual(endpoints, ['second', 'first', undefined]);
  // 0, -1 and `abc`, which becomes NaN, all fail the test for more than 0 and get the default;
  // 1e12 is cut to the longest delay a timer takes.
  const intervals = ['500', '0', '-1', 'abc', '1e12'].map(
    (ms) => readOtlpSettings({ ...env, OTEL_EXPORTER_OTLP_INTERVAL_MS: ms })?.intervalMs,
  );
  assert.deepEqual(intervals, [500, 30_000, 30_000, 30_000, 2 ** 31 - 1]);
});
