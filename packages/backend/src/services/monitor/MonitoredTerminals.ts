import type { TerminalService } from '../terminal/TerminalService.ts';

/** What the monitor needs of the terminal service. */
export type MonitoredTerminals = Pick<
  TerminalService,
  'getTerminalById' | 'getMonitorIdentity' | 'execOnTerminal'
>;
