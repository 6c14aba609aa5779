import type { FileSystemEntry } from './terminals.ts';

export interface FileByteLimit {
  /** The most bytes that one call may hold. */
  maxBytes?: number;
}

/** How a text file that is not plain UTF-8 is stored; "-bom" is one that begins with a byte-order mark. */
export const TEXT_FILE_ENCODINGS = ['utf8-bom', 'utf16le', 'utf16le-bom', 'utf16be', 'utf16be-bom'] as const;

export type TextFileEncoding = (typeof TEXT_FILE_ENCODINGS)[number];

export interface TextFileReadResult {
  /** As the caller gave it. */
  path: string;
  content: string;
  /** Bytes of the file. */
  size: number;
  /** The encoding of `content`, whatever the file has. */
  encoding: 'utf8';
  /** Absent for plain UTF-8. */
  fileEncoding?: TextFileEncoding;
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
