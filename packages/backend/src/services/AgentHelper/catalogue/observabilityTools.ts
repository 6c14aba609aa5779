export const GET_METRICS_DESCRIPTION =
  "Read host metrics, either as Prometheus exposition text for a scraper or as a one-line dashboard summary. Use it to answer how the user's hosts are doing, or to feed an external Prometheus or OpenTelemetry collector.";

export const MANAGE_SECRET_DESCRIPTION =
  'Encrypted secrets vault — list the metadata of secrets (never their values), set, delete, or check whether a secret exists. Secrets are materialised only when a command runs and never enter the conversation. The vault must be unlocked (TOVREL_SECRETS_MASTER_KEY).';

export const MANAGE_ONCALL_DESCRIPTION =
  'Incident on-call paging — list the open pages, raise a page for an incident under an escalation policy, acknowledge or resolve a page, list the policies, or advance the escalation clock.';

export const GET_COST_DESCRIPTION =
  'AI cost and budgets — sum token spend in dollars per model or profile, daily or monthly; check a planned run against the budgets ("ok", "warn", "throttle" or "deny"); or list the budgets.';

export const MANAGE_RECORDING_DESCRIPTION =
  'Terminal session recordings (asciicast) — list, start, stop, replay (scrub through a recording), export as a .cast file, or delete a recording.';

export const MANAGE_GITOPS_DESCRIPTION =
  'GitOps for the desired state — export the live estate (connections, playbooks, triggers and the like) as a content-hashed manifest, detect the drift of a manifest from the live state, or verify a manifest against it.';

export const MANAGE_PLAYBOOK_VERSION_DESCRIPTION =
  'Playbook and runbook versioning with lint — lint a playbook definition statically (parameters used but not declared, dependsOn cycles, empty steps, missing rollback), list its version history, roll back, or diff two versions. These versions are kept apart from the saved playbooks: what runs changes only by manage_playbook.';

export const GET_CLOUD_INVENTORY_DESCRIPTION =
  'Cloud resource inventory over AWS, GCP and Azure — summary counts by provider and state, a query of instances filtered by provider, state and region, or a pull of fresh inventory.';

export const GET_LIVE_DASHBOARD_DESCRIPTION =
  'Live multi-client dashboard — read the current unified dashboard state or summary, or the number of connected dashboard subscribers.';

export const GET_MONITOR_STATUS_DESCRIPTION =
  'Monitor-status diagnostic — report per terminal why resource statistics are not displayed: whether the publisher is wired, whether a monitor session exists, whether a collection is stuck in flight, the platform, and the age of the last collection.';

export const LIST_GATEWAY_METHODS_DESCRIPTION =
  "Tool API self-discovery — list the WebSocket gateway's RPC methods with names, categories, descriptions and parameters from the shared method registry, optionally filtered by category or name prefix. Use it to answer accurately what the gateway can do instead of guessing method names.";

export const INGEST_APM_SPANS_DESCRIPTION =
  "Ingest OTLP/HTTP JSON distributed-trace spans into the APM trace store, which feeds the bottleneck and slowest-trace analysis and the dashboard's APM section.";

export const GET_APM_SUMMARY_DESCRIPTION =
  'Read the APM summary: traces, spans, per-service error rates and p95 latency.';

export const INGEST_DEM_BEACON_DESCRIPTION =
  "Ingest a Core Web Vitals real-user-monitoring (RUM) beacon (page, LCP, INP, CLS, TTFB and the page's script errors) into the DEM store, which feeds per-page p75 values and error rates and the dashboard's DEM section.";

export const GET_DEM_SUMMARY_DESCRIPTION =
  'Read the DEM summary: sessions, pages, p75 Core Web Vitals, error rate.';

export const COLLECT_INFRA_DESCRIPTION =
  'Collect Kubernetes cluster health: run `kubectl get pods -A -o json`, or accept its payload, and feed the infra monitor (pod readiness, restarts, CrashLoopBackOff).';

export const MANAGE_ETW_DESCRIPTION =
  'Windows ETW diagnostics — start or stop a trace (through logman), parse captured Get-WinEvent or Get-Counter output, or list the sessions. Use it against a Windows host for network, file, registry, process and DNS diagnostics.';
