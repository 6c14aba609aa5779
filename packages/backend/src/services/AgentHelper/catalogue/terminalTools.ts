import { CONTROL_CHARACTERS } from './controlCharacters.ts';
import type { ToolEntry } from './ToolEntry.ts';

/** For work in the tabs, which sub-agents may share. */
export const terminalTools = [
  {
    name: 'exec_command',
    runs: 'alone',
    description:
      'Execute a shell command in a specific terminal tab. ' +
      'The tool appends a trailing "\\n", so the command runs immediately. ' +
      'If you do not want the command to run by itself, use `write_stdin` instead. ' +
      'It waits for the result of the command, unless `waitMode` is "nowait". ' +
      'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` and does not run the command. ' +
      'Command output may be shortened; use `read_command_output` with `tabIdOrName` and `history_command_match_id` to read the full output.',
    shortDescription: 'Run a command on a terminal (SSH/WinRM/local)',
  },
  {
    name: 'read_terminal_tab',
    runs: 'side by side',
    description:
      'Read the recent visible output and the runtime status of a terminal tab. ' +
      'For a disconnected tab the output is retained history and may be stale.',
    shortDescription: 'Read terminal output',
  },
  {
    name: 'read_command_output',
    runs: 'side by side',
    description:
      'Read the past output of one command, chosen by `history_command_match_id` and terminal tab. ' +
      'Use `offset` and `limit` to page through large outputs. ' +
      'The result includes `terminal_status`, so you can tell whether the tab is still connected.',
    shortDescription: 'Read background command output',
  },
  {
    name: 'read_file',
    runs: 'in turn',
    description:
      'Read a file from a specific terminal tab. ' +
      'If the tab is disconnected or not ready, the tool returns an explicit terminal_status instead of a raw backend session error.',
    shortDescription: 'Read a file from a host',
  },
  {
    name: 'write_stdin',
    runs: 'in turn',
    inGraphs: false,
    description: [
      'Send characters to a specific terminal tab WITHOUT a trailing newline.',
      'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` instead of pretending that input was sent.',
      'This is a specialised, advanced tool for controlling interactive programs (such as vim, tmux and REPLs) and for sending C0 control characters such as Ctrl+C.',
      'For normal commands, ALWAYS use `exec_command` instead.',
      '',
      'Send a list of items in order. Each item is either:',
      '- a normal string of any length, or',
      '- a C0 control character name, which must be the whole item.',
      'If an item is a C0 name, it MUST be its own list item.',
      'Example: ["helloworld", "ESC", ":wq"]',
      'Example: ["CAN", "DC3"] sends Ctrl+X then Ctrl+S',
      '',
      'Available C0 control characters (name -> meaning [Common Key]):',
      ...CONTROL_CHARACTERS.map(({ name, meaning, key }) => `${name}: ${meaning}${key ? ` [${key}]` : ''}`),
    ].join('\n'),
    shortDescription: 'Send keystrokes to a terminal',
  },
  {
    name: 'reconnect_terminal_tab',
    runs: 'alone',
    description: [
      'Try to reconnect an existing, disconnected SSH terminal tab that the user has not closed.',
      'Use it when a tool that targets a tab reports a `terminal_status` with "runtime_state=exited" and "reconnectable=true", or when the user asks for a reconnect.',
      'The tab keeps its id and its retained output. Tabs that the user closed are not recreated, and only disconnected SSH tabs are supported.',
      'After a successful reconnect, verify the remote working directory and environment before you continue.',
    ].join('\n'),
    shortDescription: 'Reconnect a disconnected terminal',
  },
  {
    name: 'open_terminal_tab',
    runs: 'alone',
    description: [
      'Open a new SSH terminal tab from a saved connection of the Connections panel, so that you can work on that server with `exec_command`, `read_terminal_tab` and `write_stdin`.',
      'Pass the exact Name or ID of the saved SSH connection, as shown in the Connections panel or listed under "Saved SSH Connections" in the system information. The tool looks the connection up, applies its saved proxy, jump host, tunnels and algorithm preset, and waits until the server can be used.',
      'The other terminal tools take the new tab by its Name. If a tab for that connection is already open, the tool reports the existing tab instead of opening a duplicate.',
      'Prefer this tool over asking the user to click Connect, but use it only when the user asks to connect to a named server or when a task needs a server that has no open tab yet. It neither creates nor edits saved connections; it only opens existing ones.',
    ].join('\n'),
    shortDescription: 'Open a new terminal tab',
  },
  {
    name: 'close_terminal_tab',
    runs: 'alone',
    description: [
      'Close a terminal tab that is no longer needed, as the counterpart of `open_terminal_tab`. Pass the id or the exact name of the tab.',
      'Use it to clean up tabs that the task no longer needs, such as after a finished transfer or a one-off probe on a server. Close the tabs that you opened yourself when the work is done; do not close tabs that the user was actively using unless asked.',
      'Guarded: the tool refuses to close the last remaining tab and reports how many tabs remain after the close. A command running in the closed tab ends with the tab.',
    ].join('\n'),
    shortDescription: 'Close a terminal tab',
  },
  {
    name: 'spawn_subagents',
    runs: 'in turn',
    description: [
      'Fan work out to concurrent child agent sessions. Each task gets its own session that runs its prompt to completion, and the results come back as one summary.',
      'Use it for several INDEPENDENT tasks that would otherwise run one after the other, such as checking disk usage on six servers, analysing three files or researching four questions. Do not use it for sequential work where each step needs the output of the previous one.',
      'Each task needs a self-contained prompt (the child knows nothing of this conversation) and a short label. Guards: at most 20 tasks per fan-out, a time limit of 5 minutes per child and a concurrency cap of 3, the last two adjustable. One child failing or timing out does not affect the others; each task gets its own result with a ✓ or ✗ status.',
    ].join('\n'),
    shortDescription: 'Fan out to concurrent child agents',
  },
] as const satisfies readonly ToolEntry[];
