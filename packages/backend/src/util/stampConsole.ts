/** Puts the time before each line of the log, also before those of plugins. */
export function stampConsole(): void {
  for (const level of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    const write = console[level].bind(console);
    console[level] = (first: unknown, ...rest: unknown[]) => {
      const time = new Date().toISOString().replace(/\.\d+/, '');
      // A text before others is their format.
      if (typeof first === 'string') write(`${time} ${first}`, ...rest);
      else write(time, first, ...rest);
    };
  }
}
