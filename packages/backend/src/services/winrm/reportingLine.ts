const MARK = '~korvash-line-ended:';

/** Words that can take a line of cmd elsewhere: "cd", "pushd" and their like, and a drive by itself. */
const CHANGE_OF_DIRECTORY = /\b(?:cd|chdir|pushd|popd)\b|\b[a-z]:(?![\\/])/i;

export function mayChangeDirectory(line: string): boolean {
  return CHANGE_OF_DIRECTORY.test(line);
}

/** The line with two more behind it, which print how it went and where it ended. */
export function reportingLine(line: string): string {
  // The caret keeps the value from being read before the line has run, and "call" reads it then.
  return `${line} & call echo ${MARK}%^errorlevel%& cd`;
}

/** Where the report begins in what has come so far, and be it with its first character only. */
export function findReport(output: string): number {
  const start = output.lastIndexOf(MARK);
  if (start >= 0) return start;
  const lastStart = output.lastIndexOf(MARK[0]!);
  return lastStart >= 0 && MARK.startsWith(output.slice(lastStart)) ? lastStart : output.length;
}

/** Nothing when the line has not come to its end, as after "exit" or an open quote. */
export function readReport(report: string): { exitCode: number; directory: string } | undefined {
  const [, exitCode, directory] = /:(-?\d+)\s*\n(.*\S)\s*$/.exec(report) ?? [];
  return directory ? { exitCode: Number(exitCode), directory } : undefined;
}
