/** The mode of a file that nobody but its owner may read or write. */
export const OWNER_ONLY = 0o600;
