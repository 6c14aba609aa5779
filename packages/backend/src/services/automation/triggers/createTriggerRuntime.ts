import type { Pushes } from '@tovrel/shared/gateway/pushes.ts';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { compactSingleLine } from '../../../util/text/clipText.ts';
import type { ResourceMonitorService } from '../../monitor/ResourceMonitorService.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import type { NatsEventBus } from './mesh/NatsEventBus.ts';
import { TriggerEngine, type TriggerEngineOptions } from './TriggerEngine.ts';

const log = logger('trigger');

/** Anybody in the mesh may send one, and the log and the model read it. */
const MAX_REASON_LENGTH = 500;

export interface TriggerRuntimeOptions extends TriggerEngineOptions {
  automationManager: Pick<AutomationManager, 'listTriggers'>;
  terminalService: Pick<TerminalService, 'rawEventPublisher' | 'setRawEventPublisher' | 'isRunTerminal'>;
  monitorService?: Pick<ResourceMonitorService, 'setPublisher'>;
  /** Gives the metrics of a snapshot by the names that triggers use. */
  flattenSnapshot(host: string, snapshot: ResourceMonitorSnapshot): PlainObject;
  natsBus?: NatsEventBus;
}

/** `busReady` resolves once the mesh is listened to for the first time, at once without one; it never rejects. */
export type TriggerRuntime = TriggerEngine & { busReady: Promise<void> };

/** An engine that holds the catalogue's triggers and hears the tabs, the monitor and the mesh. */
export function createTriggerRuntime(options: TriggerRuntimeOptions): TriggerRuntime {
  const { automationManager, terminalService, monitorService, flattenSnapshot, natsBus } = options;
  const engine = new TriggerEngine(options);
  engine.reloadFrom(automationManager.listTriggers());

  const previous = terminalService.rawEventPublisher;
  terminalService.setRawEventPublisher((channel, event) => {
    log.attempt(`Publishing ${channel}`, undefined, () => previous?.(channel, event));
    if (channel !== 'terminal:data') return;
    const { terminalId: host, data } = event as Pushes['terminal:data'];
    log.attempt('Matching output', undefined, () => engine.handleTerminalData(host, data));
    // A run's commands show its secrets. And what one node's playbook prints would start the other's, and so on for ever.
    if (!terminalService.isRunTerminal(host)) natsBus?.publishTermData({ host, data });
  });

  monitorService?.setPublisher((channel, snapshot) => {
    if (channel !== 'monitor:snapshot') return;
    const host = snapshot.terminalId || 'local';
    const metrics = flattenSnapshot(host, snapshot);
    engine.handleMonitorSnapshot(host, metrics);
    natsBus?.publishMonitorSnapshot({ host, metrics });
  });

  return Object.assign(engine, { busReady: natsBus ? listenToMesh(engine, natsBus) : Promise.resolve() });
}

/** Subscriptions end with their connection, so each new one gets its own. */
function listenToMesh(engine: TriggerEngine, bus: NatsEventBus): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const listen = () => log.inBackground('Subscribing to the mesh', subscribe(engine, bus).then(resolve));
  bus.onConnected(listen);
  if (bus.connected) listen();
  return promise;
}

function subscribe(engine: TriggerEngine, bus: NatsEventBus): Promise<void> {
  return Promise.all([
    bus.onTermData((message) => {
      const { host, data } = asRecord(message);
      if (typeof host === 'string' && typeof data === 'string') engine.handleTerminalData(host, data);
    }),
    bus.onMonitorSnapshot((message) => {
      const { host, metrics } = asRecord(message);
      if (typeof host === 'string' && isPlainObject(metrics)) engine.handleMonitorSnapshot(host, metrics);
    }),
    bus.onTriggerFire((message) => {
      if (!isPlainObject(message)) return;
      const { triggerId, reason } = message;
      const named = triggerId ?? '';
      // An id of another type names no trigger; it must not count as none, which would fire them all.
      if (typeof named !== 'string') return;
      const told = typeof reason === 'string' ? compactSingleLine(reason, MAX_REASON_LENGTH) : undefined;
      engine.fire_webhook(named, told);
    }),
  ]).then(() => undefined);
}
