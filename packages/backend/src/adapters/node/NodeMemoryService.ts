import { ProfileMemory } from '../../memory/ProfileMemory.ts';

/** The headless server's memory, kept in the data directory. */
export class NodeMemoryService extends ProfileMemory {
  constructor(dataDirectory: string) {
    super(() => dataDirectory);
  }
}
