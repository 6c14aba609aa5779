import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DAY_MS } from '@tovrel/shared/util/durations.ts';
import { MetricsLedger } from '../sre/MetricsLedger.ts';
import { AnomalyDetector, type DetectionOptions } from './AnomalyDetector.ts';
import { EarlyWarningService } from './EarlyWarningService.ts';
import { warningAlert } from './warningAlert.ts';

function daily(values: number[]) {
  const ledger = new MetricsLedger();
  for (const [day, disk] of values.entries()) ledger.recordPoint({ host: 'web', at: day * DAY_MS, disk });
  return { ledger, anomalyDetector: new AnomalyDetector(ledger) };
}

test('a value is an anomaly when it lies more spreads from its baseline than the threshold', () => {
  const cases: [number[], DetectionOptions, scores: string[]][] = [
    [[10, 11, 12, 13, 14, 20], {}, ['5.40']],
    [[10, 11, 12, 13, 14, 17], {}, []],
    [[10, 11, 12, 13, 14, 17], { method: 'zscore' }, ['3.54']],
    [[10, 11, 12, 13, 14, 20, 4], { lookbackCount: 2 }, ['5.40', '5.40']],
    [[10, 11, 10, 11, 10, 30], {}, ['1000000000.00']],
    [[10, 10, 10, 10, 10, 10], { threshold: 0 }, []],
    [[10, 10, 10, 10, 99], {}, []],
  ];
  for (const [values, options, scores] of cases) {
    const findings = daily(values).anomalyDetector.detect('web', 'disk', options);
    assert.deepEqual(
      findings.map(({ zScore }) => zScore.toFixed(2)),
      scores,
    );
  }
});

test('a forecast warns from a week ahead', () => {
  const service = new EarlyWarningService(daily([50, 51, 52]));
  const messages = [50, 52.4, 59, 59.1].map(
    (threshold) => service.evaluate('web', 'disk', { threshold })[0]?.message,
  );
  assert.deepEqual(messages, [
    'web disk has already crossed 50',
    'web disk is forecast to hit 52.4 in ~1 day',
    'web disk is forecast to hit 59 in ~7 days',
    undefined,
  ]);
});

test('every warning is answered, and each kind is passed on once a cooldown', () => {
  let now = 0;
  const passed: string[] = [];
  const service = new EarlyWarningService({
    ...daily([10, 11, 12, 13, 14, 20]),
    now: () => now,
    onWarning: (warning) =>
      passed.push(`${warningAlert(warning).severity} ${warningAlert(warning).fingerprint}`),
  });
  service.evaluateAll(['disk'], { threshold: 21, includeAnomalies: false });
  now = 899_999;
  const [, anomaly] = service.evaluateAll(['disk'], { threshold: 21 });
  assert.equal(anomaly?.message, 'web disk anomaly: 20.0 is 5.4σ from baseline 12.0');
  now++;
  assert.equal(service.evaluateAll(['disk', 'none'], { threshold: 21 }).length, 2);
  const forecast = 'info earlywarning:web:disk:forecast';
  assert.deepEqual(passed, [forecast, 'warning earlywarning:web:disk:anomaly', forecast]);
});
