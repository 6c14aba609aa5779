import type { ToolEntry } from './ToolEntry.ts';

/** For what was done, what is to be done, and what was learnt. */
export const recordTools = [
  {
    name: 'list_session_logs',
    runs: 'side by side',
    description:
      'List the recorded terminal sessions (connection logs). ' +
      'Sessions are recorded to disk when `sessionLogging.enabled` is on. ' +
      'Returns the id, title, type, start and end time and size in bytes of each session; call read_session_log with a sessionId to read the full output.',
    shortDescription: 'List recorded sessions',
  },
  {
    name: 'read_session_log',
    runs: 'side by side',
    description:
      'Read the full recorded output of one terminal session by its sessionId (from list_session_logs). ' +
      'Use it to review after the fact what happened on a connection: troubleshooting context, audit, training.',
    shortDescription: 'Read a session log',
  },
  {
    name: 'search_session_logs',
    runs: 'side by side',
    description:
      'Search across ALL recorded session logs for a substring or a regular expression. ' +
      'Returns the matching lines with their session (host, id, time) and 1-based line number, plus optional surrounding context lines. ' +
      'Can filter by host, sessionId or time range. ' +
      'This is the fastest way to find when something was run, which host showed an error, or every occurrence of a text across the fleet, without reading each log in full.',
    shortDescription: 'Search session logs',
  },
  {
    name: 'get_run_ledger',
    runs: 'side by side',
    description:
      'Query the persisted run audit and token-cost ledger (SQLite, survives restarts). ' +
      'Every agent run is recorded with start and finish time, status (completed, failed or aborted), error, model and per-call token usage. ' +
      '"list" shows recent runs (filter by sessionId or status), "summary" aggregates run counts and prompt and completion tokens by model, optionally over the last N days, and "get" shows one run with every usage event. ' +
      'Use it to answer what the agent did, why a run failed and how many tokens are being spent per model.',
    shortDescription: 'Query agent run audit ledger',
  },
  {
    name: 'ops_experiment',
    runs: 'in turn',
    description:
      'Record a named hypothesis and a cheap probe BEFORE a destructive mutation, such as joining a computer to a domain (Add-Computer), promoting a forest (Install-ADDSForest), provisioning an offline join (djoin /provision), changing the SMB server configuration (Set-SmbServerConfiguration) or opening security-group ingress. ' +
      'Gated commands refuse to run in this session until ops_experiment has been called with the matching tag, for example "ad-join", "ad-promo", "smb" or "aws-sg". ' +
      'If the probe fails, do NOT retry the mutation you wanted; take the alternative given as INSTEAD in the compounding lessons (example: an offline djoin instead of Add-Computer).',
    shortDescription: 'Hypothesis + probe before mutations',
  },
  {
    name: 'manage_goal',
    runs: 'in turn',
    description:
      'Persistent operator intent for this chat session. ' +
      'Upsert, list, mark done or abandon goals, so that a multi-step job (example: join a server to a domain, then wait for its reboot) survives tool loops. ' +
      'Call upsert when the user states a job, and list at the start of a turn if you might have forgotten.',
    shortDescription: 'Persistent session goals',
  },
  {
    name: 'estate_facts',
    runs: 'in turn',
    description:
      'A queryable snapshot of THIS estate keyed by connection NAME, not by IP address. ' +
      'Example: the saved connection of a domain controller over PSRP with Negotiate authentication is not the same identity as another Windows connection over PSRP with Basic authentication, even on the same host. ' +
      'Upsert after collect_facts or an Active Directory domain query (Get-ADDomain); list to see which machines are domain controllers, members or workgroup machines.',
    shortDescription: 'Estate snapshot by connection name',
  },
] as const satisfies readonly ToolEntry[];
