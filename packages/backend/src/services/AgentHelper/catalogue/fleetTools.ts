import type { ToolEntry } from './ToolEntry.ts';

/** For many machines or many calls at once. */
export const fleetTools = [
  {
    name: 'run_fleet_command',
    runs: 'side by side',
    worksOnManyTabs: true,
    description: [
      'Run the same command on many open terminal tabs at once. The result is one structured, machine-readable `<fleet_results>` block with the status (OK or FAIL), exit code and output of each target.',
      '`targets` lists the names or ids of tabs that are already open (open them first with `open_terminal_tab`); duplicates are ignored. The command passes the command policy once for the whole fleet and then fans out in parallel.',
      'Use it for fleet operations, such as "show version" on all core switches, "free -m" on every web node, or "systemctl status nginx" across a web farm. To target a subset, pass the names of those tabs. Read the sections of the single targets to act on the results.',
      'Do not use it for a single target (use `exec_command`) or to open connections (use `open_terminal_tab` first).',
    ].join('\n'),
    shortDescription: 'Run a command on multiple terminals',
  },
  {
    name: 'plan_graph',
    runs: 'in turn',
    description:
      'Plan a graph of tool calls (nodes plus `dependsOn` edges) and validate it without executing anything. ' +
      'Returns the parallel batches, the roots and the fan-in joins. ' +
      'Use it for tasks with independent branches that should run at the same time and a join point that needs all of them, for example: check five servers in parallel, then patch the ones that failed. ' +
      'ALWAYS call `plan_graph` first, review the batches, then call `run_graph` with the same nodes.',
    shortDescription: 'Plan + validate a tool-call graph',
  },
  {
    name: 'run_graph',
    runs: 'in turn',
    description:
      'Execute a planned graph of tool calls. ' +
      'Nodes run in bounded parallel batches, and the result of each node is available to its dependents as `{{nodeId}}` in string arguments. ' +
      'A node with several `dependsOn` entries is a JOIN that waits for all of them. ' +
      'A failed node skips its dependents, and a failed node with `critical` true aborts the whole graph. ' +
      'Every node is a real tool call under the same command policy and guardrails. ' +
      'Plan the graph with `plan_graph` first.',
    shortDescription: 'Execute a tool-call graph (parallel + joins)',
  },
  {
    name: 'collect_facts',
    runs: 'side by side',
    worksOnManyTabs: true,
    description: [
      'Inventory one or more open terminal tabs: run a small per-OS fact template (host name, OS and version, uptime, interfaces) on each target in parallel and return a structured `<inventory>` JSON block.',
      '`targets` is optional; leave it out to inventory all open tabs. `defaultClass` ("network", "linux" or "windows") is a hint for tabs whose OS was not detected, such as raw-shell tabs of network devices, which report none.',
      'Use it to build a structured inventory or to learn what each tab is before targeted commands. Each template command passes the command policy. For deeper data, follow up with `run_fleet_command` or `exec_command`.',
    ].join('\n'),
    shortDescription: 'Inventory terminal tabs',
  },
  {
    name: 'probe_connectivity',
    runs: 'alone',
    description: [
      'Probe whether a saved SSH connection is reachable: open a fresh tab for it (or reuse one that is already open), wait until the tab is ready or has exited, then report REACHABLE or UNREACHABLE, the detected OS class, the terminal status header and the initial login banner.',
      'This is the building block for autonomous operations: is a host up, what OS does a machine run, sanity checks before a change. It never sends commands beyond what the login of the shell itself produces.',
      'Pass the name or id of the saved connection; `defaultClass` classifies raw-shell network tabs. The probed tab stays open afterwards for `exec_command` or `run_fleet_command`.',
    ].join('\n'),
    shortDescription: 'Probe SSH reachability',
  },
] as const satisfies readonly ToolEntry[];
