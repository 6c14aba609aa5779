import type { ToolEntry } from './ToolEntry.ts';

export const observabilityTools = [
  {
    name: 'get_metrics',
    runs: 'side by side',
    description:
      "Read host metrics, either as Prometheus exposition text for a scraper or as a one-line dashboard summary. Use it to answer how the user's hosts are doing, or to feed an external Prometheus or OpenTelemetry collector.",
    shortDescription: 'Read host metrics',
  },
  {
    name: 'manage_secret',
    runs: 'side by side',
    description:
      'Encrypted secrets vault — list the metadata of secrets (never their values), set, delete, or check whether a secret exists. Secrets are materialised only when a command runs and never enter the conversation. The vault must be unlocked (TOVREL_SECRETS_MASTER_KEY).',
  },
  {
    name: 'manage_oncall',
    runs: 'side by side',
    description:
      'Incident on-call paging — list the open pages, raise a page for an incident under an escalation policy, acknowledge or resolve a page, list the policies, or advance the escalation clock.',
  },
  {
    name: 'get_cost',
    runs: 'side by side',
    description:
      'AI cost and budgets — sum token spend in dollars per model or profile, daily or monthly; check a planned run against the budgets ("ok", "warn", "throttle" or "deny"); or list the budgets.',
  },
  {
    name: 'manage_recording',
    runs: 'in turn',
    description:
      'Terminal session recordings (asciicast) — list, start, stop, replay (scrub through a recording), export as a .cast file, or delete a recording.',
  },
  {
    name: 'manage_gitops',
    runs: 'side by side',
    description:
      'GitOps for the desired state — export the live estate (connections, playbooks, triggers and the like) as a content-hashed manifest, detect the drift of a manifest from the live state, or verify a manifest against it.',
  },
  {
    name: 'manage_playbook_version',
    runs: 'side by side',
    description:
      'Playbook and runbook versioning with lint — lint a playbook definition statically (parameters used but not declared, dependsOn cycles, empty steps, missing rollback), list its version history, roll back, or diff two versions. These versions are kept apart from the saved playbooks: what runs changes only by manage_playbook.',
  },
  {
    name: 'get_cloud_inventory',
    runs: 'side by side',
    description:
      'Cloud resource inventory over AWS, GCP and Azure — summary counts by provider and state, a query of instances filtered by provider, state and region, or a pull of fresh inventory.',
  },
  {
    name: 'get_live_dashboard',
    readAfter: 'get_monitor_status',
    runs: 'side by side',
    description:
      'Live multi-client dashboard — read the current unified dashboard state or summary, or the number of connected dashboard subscribers.',
  },
  {
    name: 'get_monitor_status',
    runs: 'side by side',
    description:
      'Monitor-status diagnostic — report per terminal why resource statistics are not displayed: whether the publisher is wired, whether a monitor session exists, whether a collection is stuck in flight, the platform, and the age of the last collection.',
  },
  {
    name: 'list_gateway_methods',
    runs: 'side by side',
    description:
      "Tool API self-discovery — list the WebSocket gateway's RPC methods with names, categories, descriptions and parameters from the shared method registry, optionally filtered by category or name prefix. Use it to answer accurately what the gateway can do instead of guessing method names.",
  },
  {
    name: 'ingest_apm_spans',
    runs: 'in turn',
    description:
      "Ingest OTLP/HTTP JSON distributed-trace spans into the APM trace store, which feeds the bottleneck and slowest-trace analysis and the dashboard's APM section.",
    shortDescription: 'Ingest APM trace spans',
  },
  {
    name: 'get_apm_summary',
    runs: 'side by side',
    description: 'Read the APM summary: traces, spans, per-service error rates and p95 latency.',
  },
  {
    name: 'ingest_dem_beacon',
    runs: 'in turn',
    description:
      "Ingest a Core Web Vitals real-user-monitoring (RUM) beacon (page, LCP, INP, CLS, TTFB and the page's script errors) into the DEM store, which feeds per-page p75 values and error rates and the dashboard's DEM section.",
  },
  {
    name: 'get_dem_summary',
    runs: 'side by side',
    description: 'Read the DEM summary: sessions, pages, p75 Core Web Vitals, error rate.',
  },
  {
    name: 'collect_infra',
    runs: 'in turn',
    description:
      'Collect Kubernetes cluster health: run `kubectl get pods -A -o json`, or accept its payload, and feed the infra monitor (pod readiness, restarts, CrashLoopBackOff).',
  },
  {
    name: 'manage_etw',
    runs: 'in turn',
    description:
      'Windows ETW diagnostics — start or stop a trace (through logman), parse captured Get-WinEvent or Get-Counter output, or list the sessions. Use it against a Windows host for network, file, registry, process and DNS diagnostics.',
  },
] as const satisfies readonly ToolEntry[];
