import { formatter, type Texts } from './bilingual.ts';

/** The share of the `connections` texts that belongs to the automation catalogue. */
export const automationForms = {
  on: ['On', '启用'],
  kind: ['Kind', '类型'],
  state: ['State', '状态'],
  states: { on: ['Enabled', '已启用'], off: ['Disabled', '已停用'] },
  command: ['Command', '命令'],
  commands: ['Command(s)', '命令（可多行）'],
  description: ['Description', '描述'],
  cron: ['Cron (e.g. 0 2 * * *)', 'Cron（例如 0 2 * * *）'],
  playbook: ['Playbook', '运维剧本'],
  selectPlaybook: ['(select a playbook)', '（选择一个剧本）'],
  onFailure: ['On failure', '失败时'],

  groupForm: {
    parent: ['Parent', '上级'],
    noParent: ['Parent: (root)', '上级：（根）'],
    withParent: formatter(
      (name: string) => `Parent: ${name}`,
      (name) => `上级：${name}`,
    ),
  },

  taskForm: {
    whoRuns: [
      'The desktop runs these tasks only when asked. A headless server runs those in its own settings, and knows none of these.',
      '桌面端仅在您要求时运行这些任务。无界面服务器只运行其自身设置中的任务，并不知道此处的任务。',
    ],
    cronColumn: ['Cron', 'Cron'],
    runNow: ['Run now', '立即运行'],
    command: ['Command (or a saved script id via the agent)', '命令（或通过 Agent 指定已保存脚本的 ID）'],
    timezone: [
      'Timezone (IANA, e.g. Africa/Lagos; blank = UTC)',
      '时区（IANA，例如 Africa/Lagos；留空 = UTC）',
    ],
    catchUp: ['Catch-up', '补跑'],
    catchUps: {
      off: ['Catch-up: off (missed runs stay missed)', '补跑：关（错过即跳过）'],
      on: ['Catch-up: on (replay missed, once/tick)', '补跑：开（补跑错过的运行，每轮一次）'],
    },
    runs: ['Runs', '运行内容'],
    runsCommand: ['Runs: command', '运行：命令'],
    runsPlaybook: ['Runs: playbook', '运行：剧本'],
    retryAttempts: ['Retry attempts (0 = none)', '重试次数（0 = 不重试）'],
    retryDelay: ['Retry delay (seconds)', '重试间隔（秒）'],
    alertAfterFailures: [
      "Warn in the server's log after N consecutive failures (0 = never)",
      '连续失败 N 次后在服务器日志中警告（0 = 从不）',
    ],
    pausedUntil: ['Pause until (ISO date, blank = active)', '暂停至（ISO 日期，留空 = 不暂停）'],
    onSuccess: ['On success', '成功时'],
    nothingOnSuccess: ['On success: (nothing)', '成功时：（无）'],
    disabledNext: formatter(
      (name: string) => `${name} (disabled: will be skipped)`,
      (name) => `${name}（已停用，将被跳过）`,
    ),
    nextOnSuccess: formatter(
      (name: string) => `On success → ${name}`,
      (name) => `成功时 → ${name}`,
    ),
    nothingOnFailure: ['On failure: (nothing)', '失败时：（无）'],
    nextOnFailure: formatter(
      (name: string) => `On failure → ${name}`,
      (name) => `失败时 → ${name}`,
    ),
  },

  templateForm: {
    versions: ['Versions', '版本数'],
    body: ['Template body (Jinja-subset)', '模板内容（Jinja 子集）'],
  },

  playbookForm: {
    steps: ['Steps', '步骤'],
    lastRun: ['Last run', '上次运行'],
    dryRun: ['Dry-run (resolve targets + commands, execute nothing)', '试运行（解析目标和命令，不执行）'],
    scope: ['Scope', '范围'],
    localScope: ['Scope: local shell', '范围：本地 Shell'],
    groupScope: formatter(
      (name: string) => `Scope: group ${name}`,
      (name) => `范围：分组 ${name}`,
    ),
    namedScope: formatter(
      (names: string) => `Scope: ${names}`,
      (names) => `范围：${names}`,
    ),
    scopeHint: [
      'To run on saved hosts, put them into a group (Groups, then the Group of each host) and choose it here. This draft stays open meanwhile.',
      '要在已保存的主机上运行，请先将其归入一个分组（先新建分组，再在各主机中选择该分组），然后在此选择。此草稿会一直保留。',
    ],
    failurePolicies: {
      stop: ['On failure: stop', '失败时：停止'],
      continue: ['On failure: continue', '失败时：继续'],
    },
    onTargetError: ['Target fails', '目标失败时'],
    targetFailurePolicies: {
      stop: ['Target fails: stop remaining targets', '目标失败时：停止其余目标'],
      continue: ['Target fails: continue all targets', '目标失败时：继续所有目标'],
    },
    maxParallelTargets: ['Max parallel targets (1 = one at a time)', '最大并行目标数（1 = 逐个执行）'],
    maxRuntimeMinutes: [
      'Start no further target after N minutes (blank = no cap)',
      'N 分钟后不再启动新目标（留空 = 不限）',
    ],
  },

  step: {
    caption: ['Steps (run in order)', '步骤（按顺序运行）'],
    numbered: formatter(
      (position: number) => `Step ${position}`,
      (position) => `步骤 ${position}`,
    ),
    add: ['Add step', '添加步骤'],
    name: ['Step name (optional)', '步骤名称（可选）'],
    moveUp: ['Move up', '上移'],
    moveDown: ['Move down', '下移'],
    script: ['Script', '脚本'],
    pickScript: ['Pick a saved script…', '选择已保存的脚本…'],
    waitSeconds: ['Wait seconds', '等待秒数'],
    template: ['Template', '模板'],
    pickTemplate: ['Pick a template…', '选择模板…'],
    targetPath: ['Target path on host', '主机上的目标路径'],
    pickPlaybook: ['Pick a sub-playbook…', '选择子剧本…'],
    healthUrl: ['Health URL', '健康检查 URL'],
    expectStatus: ['Expect status (200)', '期望状态码（200）'],
    defaultOnFailure: formatter(
      (policy: string) => `On failure: playbook default (${policy})`,
      (policy) => `失败时：沿用剧本设置（${policy}）`,
    ),
    timeout: ['Timeout (seconds, blank = 120)', '超时（秒，留空 = 120）'],
    retries: ['Retries (blank = none)', '重试次数（留空 = 不重试）'],
    when: [
      "Only run when ({{env}} == 'prod' or a check command)",
      "运行条件（{{env}} == 'prod' 或一条检查命令）",
    ],
    undo: formatter(
      (work: string) =>
        `Undo: ${work} — also runs when this step itself fails, so it must be safe when the step has changed nothing.`,
      (work) => `撤销：${work} — 此步骤自身失败时也会运行，因此在步骤未作任何更改时也必须安全。`,
    ),
    env: [
      'Env vars (KEY=value, comma-separated; \\, is a plain comma; {{param}} ok)',
      '环境变量（KEY=value，以逗号分隔，值中的逗号写作 \\,；可用 {{param}}）',
    ],
  },

  triggerForm: {
    whoFires: [
      'The desktop does not fire triggers of the kinds schedule and webhook. A headless server fires those in its own settings, and knows none of these. Thresholds are compared only while a monitor panel shows the machine.',
      '桌面端不会触发“定时”和“Webhook”类型的触发器。无界面服务器只触发其自身设置中的触发器，并不知道此处的触发器。仅在监控面板显示该机器时才会比较阈值。',
    ],
    fires: ['Fires', '触发次数'],
    kinds: {
      pattern: ['Kind: pattern (terminal output)', '类型：模式（终端输出）'],
      threshold: ['Kind: threshold (metric)', '类型：阈值（指标）'],
      webhook: ['Kind: webhook (inbound)', '类型：Webhook（入站）'],
      schedule: ['Kind: schedule', '类型：定时'],
    },
    match: ['Match text or regex', '匹配文本或正则'],
    matchMode: ['Match mode', '匹配方式'],
    matchModes: { substring: ['Match: substring', '匹配：子串'], regex: ['Match: regex', '匹配：正则'] },
    metric: ['Metric (e.g. cpuUsagePercent)', '指标（例如 cpuUsagePercent）'],
    operator: ['Operator', '比较方式'],
    value: ['Value', '数值'],
    timezone: ['Timezone (IANA, blank = UTC)', '时区（IANA，留空 = UTC）'],
    webhookHint: [
      "Inbound webhook: fires on the event mesh's trigger-fire messages. Cooldown still applies.",
      '入站 Webhook：收到事件网格的 trigger-fire 消息时触发，冷却时间仍然有效。',
    ],
    action: ['Action', '动作'],
    actions: {
      'run-playbook': ['Action: run playbook', '动作：运行剧本'],
      'propose-change': ['Action: propose MOP change', '动作：提出 MOP 变更'],
    },
    cooldown: ['Cooldown seconds (default 300)', '冷却秒数（默认 300）'],
  },
} satisfies Texts;
