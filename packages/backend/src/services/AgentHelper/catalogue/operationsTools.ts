import type { ToolEntry } from './ToolEntry.ts';

/** For incidents, approvals and other daily operations. */
export const operationsTools = [
  {
    name: 'manage_incident',
    runs: 'in turn',
    description:
      'Incident bundles — pack chat + terminals + recording + run id into one INC-* you can reopen (open/get/list/close).',
    shortDescription: 'Incident bundles (INC-*)',
  },
  {
    name: 'manage_collab',
    runs: 'in turn',
    description: 'Two-operator session presence: join, takeConn ("I have the conn"), whoHasConn, list.',
    shortDescription: 'Two-operator presence',
  },
  {
    name: 'manage_jump_path',
    runs: 'in turn',
    description: 'Named multi-hop jump paths with time-boxed break-glass (define/list/breakGlass/allowed).',
    shortDescription: 'Jump paths + break-glass',
  },
  {
    name: 'manage_approval',
    runs: 'in turn',
    description:
      'Queued HITL approvals with TTL auto-deny and optional two-person approve (request/list/get/decide/sweep).',
    shortDescription: 'HITL approval queue',
  },
  {
    name: 'snapshot_output',
    runs: 'in turn',
    description: 'Remember command output per connection and diff against the last snapshot.',
    shortDescription: 'Output snapshots + diff',
  },
  {
    name: 'replay_agent_run',
    runs: 'in turn',
    description: 'Replay agent steps with stubbed tool outputs — debug without touching live hosts.',
    shortDescription: 'Replay agent runs',
  },
  {
    name: 'plan_offline_join',
    runs: 'in turn',
    description:
      'Plan offline domain join (djoin provision on DC + requestODJ on member) when SMB IPC$ is blocked.',
    shortDescription: 'Offline domain join',
  },
  {
    name: 'net_device',
    runs: 'in turn',
    description:
      'Network device helpers: parse CDP neighbors, diff running vs startup config, detect config mode.',
    shortDescription: 'Network device helpers',
  },
] as const satisfies readonly ToolEntry[];
