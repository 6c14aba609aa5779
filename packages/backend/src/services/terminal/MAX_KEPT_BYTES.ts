/** The old content of a file that is held while the file is written, to be put back after a failure. */
export const MAX_KEPT_BYTES = 16 * 1024 * 1024;
