/** Writes lines that begin with the name of their source. */
export interface Logger {
  info(message: string, ...details: unknown[]): void;
  warn(message: string, ...details: unknown[]): void;
  error(message: string, ...details: unknown[]): void;
  /** Does work on which nobody may depend: a failure is logged under the operation's name and answered with `fallback`. */
  attempt<Result>(operation: string, fallback: Result, work: () => Result): Result;
  /** Takes charge of work that nobody waits for: a failure is logged under the operation's name. */
  inBackground(operation: string, work: Promise<unknown>): void;
}

/** A logger whose lines begin with each of the names in brackets. */
export function logger(...names: [string, ...string[]]): Logger {
  const prefix = names.map((name) => `[${name}]`).join('');
  const line = (message: string, details: unknown[]) =>
    // Before details the console reads the text as a format, where a "%s" of a path would swallow the error.
    [`${prefix} ${details.length > 0 ? message.replaceAll('%', '%%') : message}`, ...details];
  const warn: Logger['warn'] = (message, ...details) => console.warn(...line(message, details));
  return {
    info: (message, ...details) => console.log(...line(message, details)),
    warn,
    error: (message, ...details) => console.error(...line(message, details)),
    attempt(operation, fallback, work) {
      try {
        return work();
      } catch (error) {
        warn(`${operation} failed:`, error);
        return fallback;
      }
    },
    inBackground(operation, work) {
      work.catch((error: unknown) => warn(`${operation} failed:`, error));
    },
  };
}
