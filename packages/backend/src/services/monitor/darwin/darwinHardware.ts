import { asNumber } from '../looseValues.ts';

export interface DarwinHardware {
  totalBytes?: number;
  logicalCoreCount?: number;
  modelName?: string;
}

/** Reads memory size, logical and physical processors, and the processor's name, a line each. */
export function parseDarwinMemorySysctl(text: string): DarwinHardware {
  const [memory, logical, , modelName] = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return { totalBytes: asNumber(memory), logicalCoreCount: asNumber(logical), modelName };
}
