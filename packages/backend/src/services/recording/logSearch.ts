import { Worker } from 'node:worker_threads';

export interface LineMatch {
  /** From 1. */
  line: number;
  text: string;
  contextBefore: string[];
  contextAfter: string[];
}

export interface LogSearchJob {
  paths: string[];
  query: string;
  regex: boolean;
  caseSensitive: boolean;
  maxMatches: number;
  contextLines: number;
}

/** What the worker tells as it goes: that it begins the next file, or a match in that file. */
export type LogSearchNews = 'next file' | LineMatch;

/**
 * Searches files on a thread of its own, where neither their size nor a pattern that backtracks for minutes holds up a
 * tab. Answers the matches of each file that was begun; they stand when `stop` cuts the search off.
 */
export async function searchLogFiles(
  job: LogSearchJob,
  stop: AbortSignal,
): Promise<{ files: LineMatch[][]; isCutOff: boolean }> {
  const files: LineMatch[][] = [];
  if (stop.aborted || job.paths.length === 0) return { files, isCutOff: stop.aborted };
  const worker = new Worker(new URL('./logSearchWorker.ts', import.meta.url), {
    workerData: job,
    execArgv: [],
  });
  const terminate = () => void worker.terminate();
  stop.addEventListener('abort', terminate);
  worker.on('message', (news: LogSearchNews) =>
    news === 'next file' ? files.push([]) : files.at(-1)?.push(news),
  );
  try {
    const exitCode = await new Promise((resolve, reject) => worker.on('exit', resolve).on('error', reject));
    return { files, isCutOff: exitCode !== 0 || stop.aborted };
  } finally {
    stop.removeEventListener('abort', terminate);
  }
}
