import type { ToolEntry } from './ToolEntry.ts';

/** For waiting, and for copies that go on by themselves. */
export const waitingTools = [
  {
    name: 'wait',
    runs: 'in turn',
    description:
      'Pause for a given number of seconds, from 5 to 120. ' +
      'Use it for short pauses of fixed length while you wait for an external event that does not show in the terminal, such as a web server starting up.',
    shortDescription: 'Pause for a fixed duration',
  },
  {
    name: 'wait_terminal_idle',
    runs: 'in turn',
    description:
      'Wait until the output of a terminal tab is stable (no change for a few seconds) or the limit of 120s is reached. ' +
      'Use it for commands that do not emit the standard OSC exit markers but eventually stop printing, such as some build tools and log watchers. ' +
      'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` instead of treating stale output as idle.',
    shortDescription: 'Wait for terminal output to stabilize',
  },
  {
    name: 'copy_between_tabs',
    runs: 'in turn',
    description: [
      'Start an asynchronous copy of files or directories between two different terminal tabs on different machines. Use it only for copies across tabs, never for copying inside one tab or between two tabs connected to the same machine.',
      'If either side is disconnected or not ready, the tool returns an explicit `terminal_status` for that side and starts nothing.',
      'The tool only copies. It never cuts, moves or deletes source files.',
      'It returns as soon as the transfer task is queued and does not wait for the scan or the bytes. Use `read_file_transfer_status` with the returned `transferId` to watch the progress and to verify the final status.',
      'The default `conflictStrategy` is "rename", which keeps both files. Use "overwrite" only when the user explicitly asked to replace target files.',
    ].join('\n'),
    defaultEnabled: false,
    experimental: true,
  },
  {
    name: 'read_file_transfer_status',
    runs: 'in turn',
    description:
      'Read the progress and the final status of file transfers started by `copy_between_tabs`. ' +
      'Pass `transferId` to read one transfer, or leave it out to list the active transfers of this agent run.',
    defaultEnabled: false,
    experimental: true,
  },
] as const satisfies readonly ToolEntry[];
