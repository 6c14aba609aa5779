import { LingeringPool } from './LingeringPool.ts';
import type { TerminalRuntime } from './TerminalRuntime.ts';

declare global {
  /** For the developer tools, and for tests, which cannot read a screen from its pixels. */
  var terminalRuntimes: LingeringPool<TerminalRuntime>;
}

export const runtimePool = new LingeringPool<TerminalRuntime>();
globalThis.terminalRuntimes = runtimePool;
