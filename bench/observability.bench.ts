// What does a round of snapshots cost when many machines with full series are watched on ten live pages?
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import type { ObservabilityHandle } from '@tovrel/backend/services/observability/createObservability.ts';
import { MONITOR_SNAPSHOT, type ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { WebSocket } from 'ws';

const PAGES = 10;
const FULL_SERIES = 10_000;
const FULL_LEDGER = 50_000;
const ROUND_MS = 2000;
const ROUNDS = 3;
const MAX_PAUSE_MS = 50;

/** The pages read in a process of their own, and the first of them not at all. */
async function playPages(url: string): Promise<void> {
  for (let page = 0; page < PAGES; page++) {
    const socket = new WebSocket(url);
    await once(socket, 'open');
    socket.send(JSON.stringify({ method: 'observability:liveDashboardSubscribe' }));
    await once(socket, 'message');
    if (page === 0) socket.pause();
  }
  process.send!('subscribed');
}

function snapshotOf(terminalId: string, timestamp: number): ResourceMonitorSnapshot {
  const wave = (period: number) => ({ usagePercent: 50 + 20 * Math.sin(timestamp / period) });
  return {
    terminalId,
    timestamp,
    cpu: wave(1e4),
    memory: wave(1e6),
    disks: [wave(1e8)],
  } as ResourceMonitorSnapshot;
}

function fillLedgers({ spanLedger, rumLedger }: ObservabilityHandle): void {
  for (let index = 0; index < FULL_LEDGER; index++) {
    const durationMs = (index * 7919) % 5000;
    const ids = { traceId: `trace-${index >> 2}`, spanId: `${index}` };
    spanLedger.ingest({
      ...ids,
      service: `service-${index % 20}`,
      name: 'GET',
      startMs: index,
      durationMs,
      status: 'ok',
    });
    rumLedger.ingest({
      page: `/page-${index % 50}`,
      lcpMs: durationMs,
      inpMs: durationMs / 10,
      ttfbMs: durationMs / 5,
    });
  }
}

async function measure(machines: number, { atOnce = false, withTelemetry = false } = {}) {
  const { AgentHost } = await import('@tovrel/testing/agentHost.ts');
  const { openObservedHost } = await import('@tovrel/testing/observability/observedHost.ts');
  const host = new AgentHost({ directory: mkdtempSync(join(tmpdir(), 'host-')), baseUrl: '', apiKey: '' });
  const { socketUrl, observe, closePort } = await openObservedHost(host);
  const observability = observe();
  const ids = Array.from({ length: machines }, () => crypto.randomUUID());
  // The ledger forgets the machines whose tabs are closed.
  const tabs = ids.map((id) => ({ id }) as TerminalRecord);
  host.services.terminalService.getDisplayTerminals = () => tabs;
  const startedAt = Date.now() - FULL_SERIES * ROUND_MS;
  for (let point = 0; point < FULL_SERIES; point++) {
    for (const id of ids)
      observability.metricsLedger.record(id, snapshotOf(id, startedAt + point * ROUND_MS));
  }
  if (withTelemetry) fillLedgers(observability);
  const pages = fork(import.meta.filename, ['pages', socketUrl]);
  await once(pages, 'message');
  globalThis.gc?.();

  async function playRounds() {
    for (let round = 0; round < ROUNDS; round++) {
      const snapshots = ids.map(async (id, index) => {
        if (!atOnce) await setTimeout((index * ROUND_MS) / machines);
        host.services.resourceMonitorService.emitSnapshot(MONITOR_SNAPSHOT, snapshotOf(id, Date.now()));
      });
      // News in the ledgers, so that no statistics can be kept from the last round.
      if (withTelemetry) {
        observability.llmTrace.record(
          { sessionId: 'a', model: 'm', operation: 'chat' },
          { durationMs: round },
        );
        observability.rumLedger.ingest({ page: '/page-0', lcpMs: round });
      }
      await Promise.all([...snapshots, setTimeout(ROUND_MS)]);
    }
  }

  const before = process.threadCpuUsage();
  await playRounds();
  const { user, system } = process.threadCpuUsage(before);
  // In rounds of their own: watching the loop costs more than ten machines do.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await playRounds();
  delay.disable();
  pages.kill();
  await closePort();
  await host.close();
  return { machines, microseconds: (user + system) / ROUNDS / machines, pauseMs: delay.max / 1e6 };
}

if (process.argv[2] === 'pages') {
  await playPages(process.argv[3]!);
} else {
  const print = console.log;
  console.log = console.info = () => {};
  const show = (how: string, { machines, microseconds, pauseMs }: Awaited<ReturnType<typeof measure>>) =>
    print(
      `${machines} machines, ${how}: ${microseconds.toFixed(0)} µs a machine and round, longest event-loop pause ${pauseMs.toFixed(0)} ms`,
    );
  const few = await measure(10);
  show('spread over the round', few);
  const many = await measure(200);
  show('spread over the round', many);
  const burst = await measure(200, { atOnce: true });
  show('all at once', burst);
  show(`with ${FULL_LEDGER} spans and page views`, await measure(200, { withTelemetry: true }));
  print(
    `200 machines: longest pause ${Math.max(many.pauseMs, burst.pauseMs).toFixed(0)} ms (at most ${MAX_PAUSE_MS}), ` +
      `a machine costs ${(many.microseconds / few.microseconds).toFixed(2)} times what it costs among 10 (at most 2)`,
  );
}
