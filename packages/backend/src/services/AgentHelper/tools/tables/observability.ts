import { getLiveDashboard, getMetrics, getMonitorStatus } from '../observability/dashboardTools.ts';
import { getCloudInventory, manageGitops, managePlaybookVersion } from '../observability/estateTools.ts';
import { getCost } from '../observability/getCost.ts';
import { listGatewayMethods } from '../observability/listGatewayMethods.ts';
import { manageEtw } from '../observability/manageEtw.ts';
import { manageOncall } from '../observability/manageOncall.ts';
import { manageRecording } from '../observability/manageRecording.ts';
import { manageSecret } from '../observability/manageSecret.ts';
import {
  collectInfra,
  getApmSummary,
  getDemSummary,
  ingestApmSpans,
  ingestDemBeacon,
} from '../observability/telemetryTools.ts';
import type { ToolTable } from './ToolTable.ts';

/** The tools for metrics, traces, costs, secrets, on-call and dashboards. */
export const observabilityTools = {
  get_metrics: getMetrics,
  manage_secret: manageSecret,
  manage_oncall: manageOncall,
  get_cost: getCost,
  manage_recording: manageRecording,
  manage_gitops: manageGitops,
  manage_playbook_version: managePlaybookVersion,
  get_cloud_inventory: getCloudInventory,
  get_monitor_status: getMonitorStatus,
  get_live_dashboard: getLiveDashboard,
  list_gateway_methods: listGatewayMethods,
  ingest_apm_spans: ingestApmSpans,
  get_apm_summary: getApmSummary,
  ingest_dem_beacon: ingestDemBeacon,
  get_dem_summary: getDemSummary,
  collect_infra: collectInfra,
  manage_etw: manageEtw,
} satisfies ToolTable;
