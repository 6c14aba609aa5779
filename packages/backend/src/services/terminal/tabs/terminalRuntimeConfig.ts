import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { asPositiveInt } from '../terminalConnectionSupport.ts';

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** A deep copy without the fields that have no value. */
export function cloneTerminalConfig<T extends TerminalConfig>(config: T): T {
  return JSON.parse(JSON.stringify(config));
}

/** A copy of the configuration with a size that a terminal can have. */
export function normalizeTerminalConfigForRuntime<T extends TerminalConfig>(config: T): T {
  return {
    ...cloneTerminalConfig(config),
    id: config.id,
    title: config.title,
    cols: asPositiveInt(config.cols, 80),
    rows: asPositiveInt(config.rows, 24),
  };
}

/** The size a resize asks for, or null when a terminal cannot have it. */
export function normalizeTerminalResizeTarget(cols: unknown, rows: unknown): TerminalSize | null {
  const size = { cols: asPositiveInt(cols, 0), rows: asPositiveInt(rows, 0) };
  return size.cols > 0 && size.rows > 0 ? size : null;
}
