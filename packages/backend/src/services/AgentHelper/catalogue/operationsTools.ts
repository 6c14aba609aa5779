export const LIST_SESSION_LOGS_DESCRIPTION =
  'List the recorded terminal sessions (connection logs). ' +
  'Sessions are recorded to disk when `sessionLogging.enabled` is on. ' +
  'Returns the id, title, type, start and end time and size in bytes of each session; call read_session_log with a sessionId to read the full output.';

export const READ_SESSION_LOG_DESCRIPTION =
  'Read the full recorded output of one terminal session by its sessionId (from list_session_logs). ' +
  'Use it to review after the fact what happened on a connection: troubleshooting context, audit, training.';

export const SEARCH_SESSION_LOGS_DESCRIPTION =
  'Search across ALL recorded session logs for a substring or a regular expression. ' +
  'Returns the matching lines with their session (host, id, time) and 1-based line number, plus optional surrounding context lines. ' +
  'Can filter by host, sessionId or time range. ' +
  'This is the fastest way to find when something was run, which host showed an error, or every occurrence of a text across the fleet, without reading each log in full.';

export const GET_RUN_LEDGER_DESCRIPTION =
  'Query the persisted run audit and token-cost ledger (SQLite, survives restarts). ' +
  'Every agent run is recorded with start and finish time, status (completed, failed or aborted), error, model and per-call token usage. ' +
  '"list" shows recent runs (filter by sessionId or status), "summary" aggregates run counts and prompt and completion tokens by model, optionally over the last N days, and "get" shows one run with every usage event. ' +
  'Use it to answer what the agent did, why a run failed and how many tokens are being spent per model.';

export const OPS_EXPERIMENT_DESCRIPTION =
  'Record a named hypothesis and a cheap probe BEFORE a destructive mutation, such as joining a computer to a domain (Add-Computer), promoting a forest (Install-ADDSForest), provisioning an offline join (djoin /provision), changing the SMB server configuration (Set-SmbServerConfiguration) or opening security-group ingress. ' +
  'Gated commands refuse to run in this session until ops_experiment has been called with the matching tag, for example "ad-join", "ad-promo", "smb" or "aws-sg". ' +
  'If the probe fails, do NOT retry the mutation you wanted; take the alternative given as INSTEAD in the compounding lessons (example: an offline djoin instead of Add-Computer).';

export const MANAGE_GOAL_DESCRIPTION =
  'Persistent operator intent for this chat session. ' +
  'Upsert, list, mark done or abandon goals, so that a multi-step job (example: join a server to a domain, then wait for its reboot) survives tool loops. ' +
  'Call upsert when the user states a job, and list at the start of a turn if you might have forgotten.';

export const ESTATE_FACTS_DESCRIPTION =
  'A queryable snapshot of THIS estate keyed by connection NAME, not by IP address. ' +
  'Example: the saved connection of a domain controller over PSRP with Negotiate authentication is not the same identity as another Windows connection over PSRP with Basic authentication, even on the same host. ' +
  'Upsert after collect_facts or an Active Directory domain query (Get-ADDomain); list to see which machines are domain controllers, members or workgroup machines.';

export const MANAGE_INCIDENT_DESCRIPTION =
  'Incident bundles — pack chat + terminals + recording + run id into one INC-* you can reopen (open/get/list/close).';

export const MANAGE_COLLAB_DESCRIPTION =
  'Two-operator session presence: join, takeConn ("I have the conn"), whoHasConn, list.';

export const MANAGE_JUMP_PATH_DESCRIPTION =
  'Named multi-hop jump paths with time-boxed break-glass (define/list/breakGlass/allowed).';

export const MANAGE_APPROVAL_DESCRIPTION =
  'Queued HITL approvals with TTL auto-deny and optional two-person approve (request/list/get/decide/sweep).';

export const SNAPSHOT_OUTPUT_DESCRIPTION =
  'Remember command output per connection and diff against the last snapshot.';

export const REPLAY_AGENT_RUN_DESCRIPTION =
  'Replay agent steps with stubbed tool outputs — debug without touching live hosts.';

export const PLAN_OFFLINE_JOIN_DESCRIPTION =
  'Plan offline domain join (djoin provision on DC + requestODJ on member) when SMB IPC$ is blocked.';

export const NET_DEVICE_DESCRIPTION =
  'Network device helpers: parse CDP neighbors, diff running vs startup config, detect config mode.';
