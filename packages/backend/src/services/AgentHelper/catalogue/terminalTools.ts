import { CONTROL_CHARACTERS } from './controlCharacters.ts';

export const EXEC_COMMAND_DESCRIPTION =
  'Execute a shell command in a specific terminal tab. ' +
  'The tool appends a trailing "\\n", so the command runs immediately. ' +
  'If you do not want the command to run by itself, use `write_stdin` instead. ' +
  'You must specify `waitMode`: "wait" (synchronous, wait for the result of the command) or "nowait" (asynchronous, return immediately). ' +
  'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` and does not run the command. ' +
  'Command output may be shortened; use `read_command_output` with `history_command_match_id` and `terminalId` to read the full output.';

export const READ_TERMINAL_TAB_DESCRIPTION =
  'Read the recent visible output and the runtime status of a terminal tab. ' +
  'For a disconnected tab the output is retained history and may be stale.';

export const READ_COMMAND_OUTPUT_DESCRIPTION =
  'Read the past output of one command, chosen by `history_command_match_id` and terminal tab. ' +
  'Use `offset` and `limit` to page through large outputs. ' +
  'The result includes `terminal_status`, so you can tell whether the tab is still connected.';

export const WRITE_STDIN_TOOL_DESCRIPTION = [
  'Send characters to a specific terminal tab WITHOUT a trailing newline.',
  'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` instead of pretending that input was sent.',
  'This is a specialised, advanced tool for controlling interactive programs (such as vim, tmux and REPLs) and for sending C0 control characters such as Ctrl+C.',
  'For normal commands, ALWAYS use "exec_command/run_command" instead.',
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
].join('\n');

export const WAIT_TOOL_DESCRIPTION =
  'Pause for a given number of seconds, from 5 to 120. ' +
  'Use it for short pauses of fixed length while you wait for an external event that does not show in the terminal, such as a web server starting up.';

export const WAIT_TERMINAL_IDLE_DESCRIPTION =
  'Wait until the output of a terminal tab is stable (no change for a few seconds) or the limit of 120s is reached. ' +
  'Use it for commands that do not emit the standard OSC exit markers but eventually stop printing, such as some build tools and log watchers. ' +
  'If the tab is disconnected or not ready, the tool returns an explicit `terminal_status` instead of treating stale output as idle.';

export const OPEN_TERMINAL_TAB_DESCRIPTION = [
  'Open a new SSH terminal tab from a saved connection of the Connections panel, so that you can work on that server with `exec_command`, `read_terminal_tab` and `write_stdin`.',
  'Pass the exact Name or ID of the saved SSH connection, as shown in the Connections panel or listed under "Saved SSH Connections" in the system information. The tool looks the connection up, applies its saved proxy, jump host, tunnels and algorithm preset, and starts the SSH handshake in the background.',
  'The new tab starts in the initializing state and can be addressed by its Name from the other terminal tools right away. If a tab for that connection is already open, the tool reports the existing tab instead of opening a duplicate.',
  'Prefer this tool over asking the user to click Connect, but use it only when the user asks to connect to a named server or when a task needs a server that has no open tab yet. It neither creates nor edits saved connections; it only opens existing ones.',
].join('\n');

export const RECONNECT_TERMINAL_TAB_DESCRIPTION = [
  'Try to reconnect an existing, disconnected SSH terminal tab that the user has not closed.',
  'Use it when a tool that targets a tab reports a `terminal_status` with "runtime_state=exited" and "reconnectable=true", or when the user asks for a reconnect.',
  'The tab keeps its id and its retained output. Tabs that the user closed are not recreated, and only disconnected SSH tabs are supported.',
  'After a successful reconnect, verify the remote working directory and environment before you continue.',
].join('\n');

export const CLOSE_TERMINAL_TAB_DESCRIPTION = [
  'Close a terminal tab that is no longer needed, as the counterpart of `open_terminal_tab`. Pass the id or the exact name of the tab.',
  'Use it to clean up tabs that the task no longer needs, such as after a finished transfer or a one-off probe on a server. Close the tabs that you opened yourself when the work is done; do not close tabs that the user was actively using unless asked.',
  'Guarded: the tool refuses to close the last remaining tab and reports how many tabs remain after the close. A command running in the closed tab ends with the tab.',
].join('\n');

export const SPAWN_SUBAGENTS_DESCRIPTION = [
  'Fan work out to concurrent child agent sessions. Each task gets its own session that runs its prompt to completion, and the results come back as one summary.',
  'Use it for several INDEPENDENT tasks that would otherwise run one after the other, such as checking disk usage on six servers, analysing three files or researching four questions. Do not use it for sequential work where each step needs the output of the previous one.',
  'Each task needs a self-contained prompt (the child knows nothing of this conversation) and a short label. Guards: at most 20 tasks per fan-out, a time limit of 5 minutes per child and a concurrency cap of 3, the last two adjustable. One child failing or timing out does not affect the others; each task gets its own result with a ✓ or ✗ status.',
].join('\n');

export const COPY_BETWEEN_TABS_DESCRIPTION = [
  'Start an asynchronous copy of files or directories between two different terminal tabs on different machines. Use it only for copies across tabs, never for copying inside one tab or between two tabs connected to the same machine.',
  'If either side is disconnected or not ready, the tool returns an explicit `terminal_status` for that side and starts nothing.',
  'The tool only copies. It never cuts, moves or deletes source files.',
  'It returns as soon as the transfer task is queued and does not wait for the scan or the bytes. Use `read_file_transfer_status` with the returned `transferId` to watch the progress and to verify the final status.',
  'The default `conflictStrategy` is "rename", which keeps both files. Use "overwrite" only when the user explicitly asked to replace target files.',
].join('\n');

export const READ_FILE_TRANSFER_STATUS_DESCRIPTION =
  'Read the progress and the final status of file transfers started by `copy_between_tabs`. ' +
  'Pass `transferId` to read one transfer, or leave it out to list the active transfers of this agent run.';
