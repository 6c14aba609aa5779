/*
 * Makes the page's one pool of terminal runtimes, keyed by tab and also reachable as a global.
 */
import { LingeringPool } from './LingeringPool.ts';
import type { TerminalRuntime } from './TerminalRuntime.ts';

export const runtimePool = new LingeringPool<TerminalRuntime>();
globalThis.terminalRuntimes = runtimePool;
