/** The time limits and intervals of an SSH session, in milliseconds; tests shorten some of them. */
export const SSH_TIMING = {
  /** Handshake limit of a connection that names none. */
  readyTimeoutMs: 60_000,
  keepaliveIntervalMs: 30_000,
  /** Between the answer of `spawn` and the first sign of life, so that the caller can register its callbacks. */
  startDelayMs: 50,
  /** How long a file operation waits for a server that does not answer the request for SFTP. */
  sftpStartMs: 10_000,
  /** A server that lives but opens no shell, as one out of processes; mounting a home directory may take a while. */
  shellOpeningMs: 60_000,
  /** How long a shell may start without a prompt, or stand at a new one as if it had missed the hook line. */
  firstInjectionMs: 1000,
  /** How long start files may take before a prompt. */
  startFilesMs: 120_000,
  /** Where nobody answers what the start files ask, as in a scheduled task; a run waits a minute for its tab. */
  unansweredMs: 40_000,
  /** From the interrupt that clears the command line to the hook line. */
  interruptSettleMs: 500,
  shellInitRetryMs: 8000,
  /** PowerShell takes its time to start, twice as much where the login shell is another one. */
  powerShellStartMs: 60_000,
};

export type SshTiming = typeof SSH_TIMING;

/** Unanswered keep-alive requests after which a connection counts as lost. */
export const SSH_KEEPALIVE_COUNT_MAX = 3;
