// The records of the automation catalogue. They may hold members that no type names here: whoever changes one copies
// it whole. Times are ISO-8601 texts, except those of triggers.

export const FAILURE_POLICIES = ['stop', 'continue'] as const;
export const MATCH_MODES = ['substring', 'regex'] as const;
export const STEP_KINDS = ['command', 'script', 'wait', 'template', 'playbook', 'healthCheck'] as const;
export const TRIGGER_KINDS = ['pattern', 'threshold', 'webhook', 'schedule'] as const;
export const TRIGGER_ACTIONS = ['run-playbook', 'propose-change'] as const;
export const THRESHOLD_OPERATORS = ['gt', 'gte', 'lt', 'lte', 'eq'] as const;

export type FailurePolicy = (typeof FAILURE_POLICIES)[number];
export type MatchMode = (typeof MATCH_MODES)[number];
export type StepKind = (typeof STEP_KINDS)[number];
export type TriggerKind = (typeof TRIGGER_KINDS)[number];
export type TriggerAction = (typeof TRIGGER_ACTIONS)[number];
export type ThresholdOperator = (typeof THRESHOLD_OPERATORS)[number];

/** A folder of saved connections. */
export interface AutomationGroup {
  id: string;
  name: string;
  parentId?: string | null;
}

export interface DeviceIncident {
  at: string;
  summary: string;
  resolution?: string;
  ticketId?: string;
}

/** What the agent remembers of one host. */
export interface DeviceMemoryEntry {
  /** "host" or "host:port", compared exactly. */
  host: string;
  role?: string;
  standingInstructions?: string;
  /** Oldest first. */
  incidents?: DeviceIncident[];
}

export interface AutomationScript {
  id: string;
  name: string;
  command: string;
  description?: string;
  /** Like `tags` only a note for the user; no run reads it. */
  targets?: string[];
  tags?: string[];
  createdAt?: string;
  updatedAt?: string;
}

/** The saved connections that meet any of the three; with all three empty, the local machine. */
export interface AutomationScope {
  /** Its direct members only. */
  groupId?: string;
  tags?: string[];
  /** Names of saved connections. */
  targets?: string[];
}

/** What runs leave on their playbook or task. */
export interface RunStamps {
  lastRunAt?: string;
  lastRunOk?: boolean;
  /** The latest run that has failed, which later ones may have followed. */
  lastFailure?: { at: string; reason: string };
}

export interface ScheduledTask extends AutomationScope, RunStamps {
  id: string;
  name: string;
  cron: string;
  /** An IANA zone; UTC when empty. */
  timezone?: string;
  enabled: boolean;
  /** Also fires for a minute that was missed while the machine slept, at most 24 hours back. */
  catchUp?: boolean;
  /** Above 1, runs of the task may overlap. */
  maxConcurrent?: number;
  pausedUntil?: string;
  command?: string;
  /** Counts when `command` is blank. */
  scriptId?: string;
  /** Id or name; runs in place of any command, on the playbook's own scope. */
  playbookId?: string;
  /** On the local shell only. */
  retryAttempts?: number;
  retryDelaySeconds?: number;
  alertAfterFailures?: number;
  /** Like `onFailure` the id of the task to run next. */
  onSuccess?: string;
  onFailure?: string;
}

export interface TemplateVariable {
  name: string;
  defaultValue?: string;
  description?: string;
}

export interface TemplateVersion {
  at: string;
  rendered: string;
  variables: Record<string, unknown>;
}

export interface ConfigTemplate {
  id: string;
  name: string;
  body: string;
  variables?: TemplateVariable[];
  /** Oldest first. */
  versions?: TemplateVersion[];
  updatedAt?: string;
}

/** What the output of a check must show. */
export interface Expectation {
  expect: string;
  expectMode?: MatchMode;
}

export interface StepValidation extends Expectation {
  command?: string;
  scriptId?: string;
}

export interface StepRollback {
  kind: 'command' | 'script';
  command?: string;
  scriptId?: string;
}

export interface PlaybookStep {
  id: string;
  name?: string;
  kind: StepKind;
  command?: string;
  scriptId?: string;
  waitSeconds?: number;
  templateId?: string;
  templateTargetPath?: string;
  templateValues?: Record<string, unknown>;
  playbookId?: string;
  healthUrl?: string;
  healthExpectStatus?: number;
  healthTimeoutSeconds?: number;
  healthIntervalSeconds?: number;
  onError?: FailurePolicy;
  validate?: StepValidation;
  rollback?: StepRollback;
  /** `{{ name }} == value` (or `!=`), or a command whose success lets the step run. */
  when?: string;
  env?: Record<string, string>;
  timeoutSeconds?: number;
  retryAttempts?: number;
  retryDelaySeconds?: number;
  /** "full" keeps the whole output in the run record, not only its end. */
  outputCapture?: string;
  /** Step ids; without a list the step waits for the one before it. */
  dependsOn?: string[];
  /** The step is skipped when this check shows that its work is done already. */
  desiredState?: Expectation & { command: string };
  captureVar?: { name: string; pattern: string; regex?: boolean };
}

export interface PlaybookParam {
  name: string;
  defaultValue?: string;
  secret?: boolean;
}

export interface Playbook extends AutomationScope, RunStamps {
  id: string;
  name: string;
  description?: string;
  steps: PlaybookStep[];
  onError?: FailurePolicy;
  onTargetError?: FailurePolicy;
  maxParallelTargets?: number;
  /** No further target starts after this time. */
  maxRuntimeMinutes?: number;
  defaultStepTimeoutSeconds?: number;
  defaultStepRetryAttempts?: number;
  /** The playbook runs only under an approved change. */
  requireApproval?: boolean;
  params?: PlaybookParam[];
  maxParallelSteps?: number;
  createdAt?: string;
  updatedAt?: string;
}

export interface AutomationTrigger {
  id: string;
  name: string;
  enabled: boolean;
  kind: TriggerKind;
  match?: string;
  matchMode?: MatchMode;
  metric?: string;
  op?: ThresholdOperator;
  value?: number;
  cron?: string;
  timezone?: string;
  /** Tab ids; every tab when empty. */
  scopeHosts?: string[];
  action?: TriggerAction;
  /** Id or name. */
  playbookId: string;
  cooldownSeconds?: number;
  /** Milliseconds since the epoch, as is `lastFiredAt`. */
  createdAt?: number;
  fireCount?: number;
  lastFiredAt?: number;
}

export interface TriggerFireRecord {
  id: string;
  triggerId: string;
  triggerName: string;
  at: number;
  kind: TriggerKind;
  reason: string;
  action?: TriggerAction;
  playbookId: string;
  /** Absent while the action runs. */
  outcome?: string;
}

/** The playbook, task or trigger without what its runs or fires have left on it. */
export function withoutRunStamps<
  Entry extends RunStamps & Partial<Pick<AutomationTrigger, 'lastFiredAt' | 'fireCount'>>,
>(entry: Entry) {
  const { lastRunAt: _at, lastRunOk: _ok, lastFailure: _failure, ...fired } = entry;
  const { lastFiredAt: _firedAt, fireCount: _count, ...definition } = fired;
  return definition;
}
