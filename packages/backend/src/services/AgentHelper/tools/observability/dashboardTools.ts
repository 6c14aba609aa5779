import { z } from 'zod';
import { observabilityTool } from './observabilityTool.ts';

export const getMetricsSchema = z.object({
  format: z
    .enum(['prometheus', 'summary'])
    .optional()
    .describe(
      '"prometheus" for exposition text for a scraper, "summary" (default) for the dashboard summary line',
    ),
});

export const getMetrics = observabilityTool({
  name: 'get_metrics',
  schema: getMetricsSchema,
  answer: ({ format }, { metricsExport, dashboard }) =>
    format === 'prometheus'
      ? metricsExport.renderPrometheus() || '# no host metrics recorded yet'
      : dashboard.summary(),
});

export const getMonitorStatusSchema = z.object({
  format: z
    .enum(['report', 'summary'])
    .optional()
    .describe('"report" for the full per-terminal JSON, "summary" (default) for compact text'),
});

export const getMonitorStatus = observabilityTool({
  name: 'get_monitor_status',
  schema: getMonitorStatusSchema,
  answer: ({ format }, { monitorStatus }) =>
    format === 'report' ? JSON.stringify(monitorStatus.report(), null, 2) : monitorStatus.summary(),
});

export const getLiveDashboardSchema = z.object({
  action: z
    .enum(['state', 'subscribers'])
    .describe('"state" for the current dashboard state, "subscribers" for the number of connected clients'),
});

export const getLiveDashboard = observabilityTool({
  name: 'get_live_dashboard',
  schema: getLiveDashboardSchema,
  answer: ({ action }, { liveDashboard, dashboard }) =>
    action === 'subscribers'
      ? `${liveDashboard.subscriberCount()} dashboard subscriber(s) connected.`
      : dashboard.summary(),
});
