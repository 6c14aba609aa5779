import { insidesOf } from './emulatorInsides.ts';

/**
 * An emulator that has become narrower keeps the cells of a full-screen program that it no longer shows, and few
 * programs erase what lies beyond the edge. It would be copied, found and read by the agent.
 */
export function cutHiddenCells(emulator: { cols: number }): void {
  const { lines } = insidesOf(emulator).buffers.alt;
  for (let index = 0; index < lines.length; index++) lines.get(index)!.resize(emulator.cols);
}
