import type { AlertChannel } from '@tovrel/shared/operations/alerts.ts';
import type { PagingChannel } from '@tovrel/shared/operations/oncall.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { AutomationManager } from '../automation/AutomationManager.ts';
import type { CloudFetchers } from '../cloud/CloudInventory.ts';
import type { BudgetDefinition, PriceTable } from '../cost/CostBudgetService.ts';
import type { EvalHarnessDeps } from '../evals/EvalHarness.ts';
import type { GitOpsOptions } from '../gitops/GitOpsService.ts';
import type { AgentRunLedger } from '../history/agentRunLedger.ts';
import type { MonitorPublisher, ResourceMonitorService } from '../monitor/ResourceMonitorService.ts';
import type { OpsService } from '../ops/OpsService.ts';
import type { TurnAgent, TurnGateway } from '../plugin/AgentTurns.ts';
import type { ReviewServiceOptions } from '../review/ReviewService.ts';
import type { InspectedMonitor, InspectedTabs } from '../sre/MonitorStatusService.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';

/** What a host may put in place of the settings, of the cloud tools, and of collaborators that answer nothing. */
interface Replacements extends Partial<CloudFetchers>, Partial<ReviewServiceOptions> {
  alertChannels?: AlertChannel[];
  pagingChannels?: PagingChannel[];
  modelPrices?: PriceTable;
  costBudgets?: BudgetDefinition[];
  runAgentForEval?: EvalHarnessDeps['runAgent'];
  gitopsReadLive?: GitOpsOptions['readLive'];
  gitopsApplyEntity?: GitOpsOptions['applyEntity'];
}

export interface ObservabilityInputs extends Replacements {
  terminalService: InspectedTabs & Pick<TerminalService, 'onTerminalClosed'>;
  /** Without it plugins cannot run agent turns. */
  agentService?: TurnAgent;
  automationManager: AutomationManager;
  agentRunLedger: AgentRunLedger;
  /** Without it the dashboard shows only incidents that were detected. */
  opsService?: Pick<OpsService, 'listIncidents'>;
  gatewayService: TurnGateway;
  resourceMonitorService: InspectedMonitor & Pick<ResourceMonitorService, 'resolveSourceKey'>;
  settingsService?: { getSettings(): BackendSettings };
  setMonitorPublisher(publisher: MonitorPublisher): void;
  onLog?(line: string): void;
  /** Takes the ends of the timers; without it they end with the process. */
  resources?: DisposableStack;
  /** An application's own files, which may hold plugins. */
  resourcesDir?: string;
  onBackgroundDrivers?(timers: { otelPushTimer?: NodeJS.Timeout; oncallTickTimer: NodeJS.Timeout }): void;
}
