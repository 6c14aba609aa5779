import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';

/** One open tab as it is kept across restarts. */
export interface PersistedTerminal {
  id: string;
  config: TerminalConfig;
}

/** Keeps the tab list across restarts; neither operation ever throws. */
export interface TabStateStorage {
  load(): PersistedTerminal[];
  save(terminals: PersistedTerminal[]): void;
}

export interface SessionLogger {
  /** `machine` tells two tabs apart that have had one id after the other. */
  start(sessionId: string, meta: { title: string; type: string; machine?: string }): void;
  write(sessionId: string, data: string): void;
  stop(sessionId: string): void;
}

export interface RecordingOptions {
  title?: string;
  width?: number;
  height?: number;
}

export interface SessionRecorder {
  start(terminalId: string, options?: RecordingOptions): string;
  stop(recordingId: string): unknown;
  /** Throws for a recording that has stopped or is full. */
  out(recordingId: string, data: string): void;
  /** Throws as `out` does. */
  resize(recordingId: string, cols: number, rows: number): void;
}
