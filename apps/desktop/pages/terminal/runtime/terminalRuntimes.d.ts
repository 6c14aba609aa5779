import type { LingeringPool } from './LingeringPool.ts';
import type { TerminalRuntime } from './TerminalRuntime.ts';

declare global {
  /** For the developer tools, and for tests, which cannot read a screen from its pixels. */
  var terminalRuntimes: LingeringPool<TerminalRuntime>;
}
