import type { ToolEntry } from './ToolEntry.ts';

/** For what the connection manager keeps beside connections, and for running it. */
export const automationTools = [
  {
    name: 'manage_device_memory',
    runs: 'alone',
    description: [
      "Per-device memory: record and recall a host's role, standing instructions and dated incident history. Local only, not shared across a team. This is the device-knowledge layer that survives engineer turnover.",
      '"get" returns the memory of a host; "upsert" sets role and standingInstructions; "add_incident" appends a dated incident (summary, resolution, ticketId), to be used after fixing an issue so that the next engineer walks into context; "list" lists all hosts with memory; "delete" removes it.',
      'Call "get" before you troubleshoot a host, so that you work with the full backstory. Ticket ids of ticketing systems (ServiceNow, Jira) are stored verbatim.',
    ].join('\n'),
    shortDescription: 'Per-host memory and incidents',
  },
  {
    name: 'manage_script',
    runs: 'alone',
    description: [
      'Create, update, delete or list saved scripts: reusable commands that can run on one or more open tabs. A script is a name and a command body, with an optional target scope and tags.',
      "Use it to capture repeatable operations as named snippets. To actually run a saved script on open tabs, use run_fleet_command or exec_command with the script's command body: the script store is the library, the terminal tools are the executor.",
    ].join('\n'),
    shortDescription: 'Manage reusable scripts',
  },
  {
    name: 'manage_group',
    runs: 'alone',
    description: [
      'Create, update, delete or list connection groups (folders) that organise the saved SSH and WinRM connections in a tree. Children of a deleted group are reparented to the root.',
      "After creating a group, assign a saved connection to it by setting the connection's groupId through the update action of manage_ssh_connection (or the Connections panel). Groups serve organisation and targeting: scheduled tasks and fleet operations can scope by groupId.",
    ].join('\n'),
    shortDescription: 'Manage connection groups',
  },
  {
    name: 'manage_scheduled_task',
    runs: 'alone',
    description: [
      'Create, update, delete or list cron-scheduled tasks that run a saved script (scriptId) or an inline command on a target scope (groupId, tags or explicit targets) on a schedule.',
      'Give a standard 5-field cron expression, such as "0 2 * * *" (2 a.m. daily) or "*/15 * * * *" (every 15 minutes). Its times are UTC unless create is given a timezone (an IANA name such as "Europe/Berlin"): give the one that the user means. Tasks are evaluated by the local scheduler, lastRunAt of the task is updated on each run, and enabled=false pauses a task.',
    ].join('\n'),
    shortDescription: 'Manage cron tasks',
  },
  {
    name: 'manage_template',
    runs: 'alone',
    description: [
      'Create, version and render parameterised configuration templates with a subset of the Jinja template language: {{ var }}, the filters default, upper, lower and length, {% for item in list %}, {% for k,v in obj.items() %}, and {% if %}, {% elif %} and {% else %}. This is network-config-as-code.',
      '"create" stores a name, a body and declared variables; "render" previews the rendered output with the given values (variable defaults applied); "version" saves a versioned render and returns a diff against the previous version for review or rollback; "list", "update" and "delete" manage templates.',
      'After rendering and approving a template, deploy it to a device tab with exec_command, sending the rendered text as the command body: templates are the source, the terminal tools apply them.',
    ].join('\n'),
    shortDescription: 'Manage Jinja templates',
  },
  {
    name: 'import_putty',
    readAfter: 'manage_trigger',
    runs: 'alone',
    description: [
      "Import saved PuTTY sessions from a Windows Registry .reg export into Tovrel's saved SSH connections. Only ssh-protocol sessions with a HostName are imported; serial, raw and telnet sessions are skipped, and names that already exist are not imported again.",
      'Pass the full contents of the .reg file as regContent. The tool creates the connections through the connection manager, so they appear in the Connections panel at once; open them with open_terminal_tab by Name.',
    ].join('\n'),
    shortDescription: 'Import PuTTY sessions',
  },
  {
    name: 'manage_playbook',
    runs: 'in turn',
    description: [
      'Create and manage playbooks: ordered multi-step workflows that run a sequence of steps (inline command, saved script or timed wait) against a target scope (a group, tags, explicit connections, or the local shell when no scope is set). Steps run in order on each target, and targets run one at a time.',
      '"create" takes a name and steps, each with kind command, script or wait, its command, scriptId or waitSeconds, an optional name and an optional onError. Failure policy: a failing step stops the remaining steps of that target unless the step or the playbook sets onError="continue"; after a failed target the remaining targets do not run, unless the operator has set onTargetError="continue" on the playbook.',
      '"list", "get", "update" and "delete" manage playbooks; run_playbook executes them. Every run is stamped on the entry (lastRunAt, lastRunOk), and "get" also says why the latest failed one has failed.',
      'Use playbooks for repeatable multi-step operations such as pre-change snapshot, apply, verify, save; for staged upgrades with settle waits; and for audit sweeps that tolerate per-device failures (onError="continue").',
    ].join('\n'),
    shortDescription: 'Manage playbooks',
  },
  {
    name: 'run_playbook',
    runs: 'in turn',
    description: [
      'Execute a saved playbook by id or name: open a short-lived headless session per target, run each step to completion in order and tear the session down. Returns a per-target, per-step report (ok or failed, exit codes, which steps ran, the last lines of each output).',
      'Session output is captured by session logging when that is enabled, so playbook runs can be audited with list_session_logs and search_session_logs. The run is also stamped on the playbook (lastRunAt, lastRunOk).',
    ].join('\n'),
    shortDescription: 'Execute a playbook',
  },
  {
    name: 'manage_change',
    runs: 'in turn',
    description: [
      'Drive a MOP-style change record through its full lifecycle: plan, approve, run, then status or list. Every change is recorded durably in the change ledger (SQLite) with per-step execute, validate and rollback events.',
      '"plan" (playbookId or name) resolves the target scope, snapshots it and creates a change in status planned. Present the plan to the operator.',
      '"approve" (changeId, optional approvedBy) records the operator\'s sign-off, from planned to approved. NEVER approve without the operator\'s explicit confirmation in the conversation.',
      '"run" (changeId) executes the playbook and requires status approved. Steps with a validate block run a post-step check whose output must match expect (substring or regular expression). Any step or validation failure stops that target and automatically executes the rollback actions in reverse step order, that of the failed step included; the final status is "committed", "rolled_back" or "failed".',
      '"status" (changeId) and "list" (optional status and limit) give the audit trail: who approved, what executed, what validation saw, whether rollback completed.',
      'Playbooks in MOP mode (requireApproval=true) can ONLY run this way; plain run_playbook refuses them.',
    ].join('\n'),
    shortDescription: 'Drive MOP changes (plan/approve/run)',
  },
  {
    name: 'manage_trigger',
    runs: 'in turn',
    description: [
      'Manage event-driven automation triggers (Advanced Automation). A trigger watches terminal output patterns, monitor thresholds or webhook events and, on a match, fires a playbook or proposes a MOP change, with a cooldown per trigger and a global concurrency cap so that a noisy signal cannot cause a storm.',
      '"create" takes a name, a kind (pattern, threshold, webhook or schedule), a playbookId and the fields of its kind: match and matchMode for pattern; metric, op and value for threshold; plus scopeHosts, actionType (run-playbook or propose-change) and cooldownSeconds.',
      '"update", "delete", "enable" and "disable" work by id or name; "list" shows all triggers with condition and action; "fires" lists recent firings with reason and outcome.',
      'Examples: a regular-expression pattern trigger that matches a BGP session going down on a router group and runs a BGP recovery playbook; a threshold trigger on CPU above 90 percent that proposes a MOP change to scale out; a webhook trigger fired by a CI pipeline that starts a cleanup playbook.',
    ].join('\n'),
    shortDescription: 'Manage event triggers',
  },
] as const satisfies readonly ToolEntry[];
