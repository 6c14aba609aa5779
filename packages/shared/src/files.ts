import type { FileSystemEntry } from './terminals.ts';

export interface FileByteLimit {
  /** The most bytes that one call may hold. */
  maxBytes?: number;
}

export interface TextFileReadResult {
  /** As the caller gave it. */
  path: string;
  content: string;
  /** Bytes of the file. */
  size: number;
  /** The encoding of `content`, whatever the file has. */
  encoding: 'utf8';
  /** Some bytes did not decode: writing `content` back would destroy them. */
  lossy?: true;
}

export interface Base64FileReadResult {
  /** As the caller gave it. */
  path: string;
  contentBase64: string;
  size: number;
  mimeType: string;
}

export interface DirectoryListing {
  /** The directory that was listed. */
  path: string;
  entries: FileSystemEntry[];
}
