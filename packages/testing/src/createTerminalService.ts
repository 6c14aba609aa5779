import { createDefaultBackends } from '@tovrel/backend/runtimes/defaultBackends.ts';
import {
  TerminalService,
  type TerminalServiceOptions,
} from '@tovrel/backend/services/terminal/TerminalService.ts';

/** A terminal service on the real backends; those of `options` take their place or stand beside them. */
export function createTerminalService(options: Partial<TerminalServiceOptions> = {}): TerminalService {
  return new TerminalService({ ...options, backends: { ...createDefaultBackends(), ...options.backends } });
}
