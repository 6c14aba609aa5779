import { logger } from '@tovrel/shared/util/logger.ts';
import { IdleTimeoutService } from './IdleTimeoutService.ts';
import type { TerminalService } from './TerminalService.ts';

const log = logger('korbackend');

const SWEEP_INTERVAL_MS = 60_000;

/**
 * Closes the tabs that nobody has used for a while, so that a server that runs for weeks gathers no abandoned shells.
 * Answers a function that ends it.
 */
export function startIdleTerminalSweeper(
  terminals: TerminalService,
  { idleMinutes, protectedIds }: { idleMinutes?: number; protectedIds?: string[] } = {},
): () => void {
  const idleTimeout = new IdleTimeoutService(idleMinutes, protectedIds);
  const readyIds = () => terminals.getAllTerminals().map(({ id }) => id);

  const close = async (id: string, idle: number) => {
    // Neither a job in the background, a file transfer nor a line that waits for its Enter types or prints anything.
    if (await terminals.holdsWork(id, false)) idleTimeout.touch(id);
    if (!idleTimeout.isIdle(id)) return;
    log.info(`closing idle terminal ${id} (${idle}min idle)`);
    idleTimeout.forget(id);
    terminals.kill(id);
  };

  const sweep = () => {
    // A quiet backup or build types nothing and prints nothing, nor do the programs that use a port forward.
    for (const id of readyIds()) {
      if (terminals.isBusy(id) || terminals.hasPortForwards(id)) idleTimeout.touch(id);
    }
    // Neither does a playbook while it waits; a run closes its own tabs.
    const unowned = readyIds().filter((id) => !terminals.isRunTerminal(id));
    for (const { terminalId, idleMinutes: idle } of idleTimeout.idleTerminals(unowned))
      log.inBackground(`Closing idle terminal ${terminalId}`, close(terminalId, idle));
  };

  for (const id of readyIds()) idleTimeout.register(id);
  const stopListening = [
    terminals.onTerminalCreated((id) => idleTimeout.register(id)),
    terminals.onTerminalData((id) => idleTimeout.touch(id)),
    terminals.onTerminalClosed((id) => idleTimeout.forget(id)),
  ];
  const timer = setInterval(sweep, SWEEP_INTERVAL_MS).unref();
  return () => {
    clearInterval(timer);
    for (const stop of stopListening) stop();
  };
}
