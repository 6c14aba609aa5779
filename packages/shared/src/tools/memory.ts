/** A memory file as it stands. */
export interface MemorySnapshot {
  filePath: string;
  content: string;
}
