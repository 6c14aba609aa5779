import { formatter, type Texts } from './bilingual.ts';

/** The forms of the operations sections. A text in backquotes is a name, and is shown as code. */
export const operations = {
  save: ['Save', '保存'],
  savedAt: formatter(
    (time: string) => `Saved ${time}`,
    (time) => `已保存 ${time}`,
  ),
  remove: ['Remove', '移除'],
  gap: [
    'A row without its marked field is not in use yet. Fill it in and save again.',
    '有字段标记为缺失的行尚未生效。请填写后再次保存。',
  ],
  name: ['Name', '名称'],
  model: ['Model', '模型'],
  on: ['On', '启用'],
  enabled: ['enabled', '启用'],

  ledger: {
    title: ['Run Ledger', '运行记录'],
    help: [
      'Persisted audit + token-cost record of every agent run (last 30 days shown in the summary; table lists the 50 most recent runs). Stored locally in SQLite — survives restarts.',
      '每次 Agent 运行的审计与 Token 用量记录（摘要为最近 30 天，表格列出最近 50 次运行）。保存在本地 SQLite 中，重启后仍保留。',
    ],
    statuses: {
      running: ['running', '运行中'],
      completed: ['completed', '已完成'],
      failed: ['failed', '失败'],
      aborted: ['aborted', '已中止'],
    },
    runs: ['Runs', '运行次数'],
    runsOfMonth: ['Runs (30d)', '运行次数（30 天）'],
    completed: ['Completed', '已完成'],
    failed: ['Failed', '失败'],
    aborted: ['Aborted', '已中止'],
    promptTokens: ['Prompt tokens', '输入 Token'],
    completionTokens: ['Completion tokens', '输出 Token'],
    prompt: ['Prompt', '输入'],
    completion: ['Completion', '输出'],
    byModel: ['Token usage by model', '各模型的 Token 用量'],
    byModelOfMonth: ['Token usage by model (30d)', '各模型的 Token 用量（30 天）'],
    recent: ['Recent runs', '最近的运行'],
    started: ['Started', '开始时间'],
    status: ['Status', '状态'],
    tokens: ['Tokens (in/out)', 'Token（输入/输出）'],
    input: ['Input', '提问'],
    empty: [
      'No agent runs recorded yet. Runs are recorded automatically from the next agent task onward.',
      '尚无 Agent 运行记录。从下一个 Agent 任务起会自动记录。',
    ],
  },

  cost: {
    description: [
      'Turn tracked token usage into dollars. Prices are USD per 1M tokens; the special model `default` applies to any model without its own row. Budgets warn/throttle/deny when spend crosses the cap. Saved values persist across restarts and apply immediately (no restart needed).',
      '将记录的 Token 用量换算为美元。价格为每 100 万 Token 的美元数；特殊模型 `default` 适用于没有单独一行的所有模型。花费超过上限时，预算会警告、限速或拒绝。保存的值重启后仍保留，并立即生效（无需重启）。',
    ],
    prices: ['Model prices (USD per 1M tokens)', '模型价格（每 100 万 Token 的美元数）'],
    prompt: ['$/1M prompt', '$/1M 输入'],
    completion: ['$/1M completion', '$/1M 输出'],
    modelHint: ['model id or default', '模型 ID 或 default'],
    addPrice: ['Add price', '添加价格'],
    budgets: ['Budgets', '预算'],
    period: ['Period', '周期'],
    periods: { daily: ['daily', '每天'], monthly: ['monthly', '每月'] },
    cap: ['Cap (USD)', '上限（美元）'],
    warnAt: ['Warn at', '警告阈值'],
    overAction: ['Over action', '超出时'],
    overActions: { throttle: ['throttle', '限速'], deny: ['deny', '拒绝'] },
    noBudgets: [
      'No budgets. Add one to cap spend per day or month.',
      '没有预算。添加预算可限制每天或每月的花费。',
    ],
    addBudget: ['Add budget', '添加预算'],
  },

  channels: {
    alerts: [
      "Route alerts to Slack, Teams, Email (SMTP), or Telegram. Each channel's secret is referenced by a `secretRef` — a key in the encrypted vault — never stored inline. Set the secret value via the agent (`manage_secret`) after unlocking the vault with `TOVREL_SECRETS_MASTER_KEY`. Channels apply immediately.",
      '将告警发送到 Slack、Teams、邮件（SMTP）或 Telegram。每个渠道的密钥通过 `secretRef`（加密保险库中的一个键）引用，从不直接保存。用 `TOVREL_SECRETS_MASTER_KEY` 解锁保险库后，通过 Agent（`manage_secret`）设置密钥的值。渠道立即生效。',
    ],
    oncall: [
      'Paging channels used by escalation policies — a page targets a channel by its `name`. Secrets are referenced by `secretRef`(vault); webhook URLs may be inline. Channels apply immediately.',
      '升级策略使用的呼叫渠道，呼叫通过 `name` 指定渠道。密钥通过 `secretRef`（保险库）引用；Webhook 地址可直接填写。渠道立即生效。',
    ],
    noAlerts: [
      'No alert channels. Add one to route SRE alerts out of Tovrel.',
      '没有告警渠道。添加渠道可将 SRE 告警发送到 Tovrel 之外。',
    ],
    noPaging: [
      'No paging channels. Add one so escalation policies can page on-call.',
      '没有呼叫渠道。添加渠道后，升级策略才能呼叫值班人员。',
    ],
    addAlert: ['Add channel', '添加渠道'],
    addPaging: ['Add paging channel', '添加呼叫渠道'],
    name: ['name', '名称'],
    pageTarget: ['name (page target)', '名称（呼叫目标）'],
    type: ['type', '类型'],
    severity: ['least severity', '最低级别'],
    smtpHost: ['smtp host', 'SMTP 主机'],
    port: ['port', '端口'],
    user: ['user (optional)', '用户（可选）'],
    from: ['from', '发件人'],
    to: ['to (comma separated)', '收件人（以逗号分隔）'],
    chatId: ['chat id', '聊天 ID'],
    defaultChatId: ['chat id (default)', '聊天 ID（默认）'],
    webhookUrl: [
      'webhook URL (inline) — or leave blank + secretRef',
      'Webhook 地址（直接填写）— 或留空并填写 secretRef',
    ],
    optionalSecret: ['secretRef (optional)', 'secretRef（可选）'],
    vaultSecret: ['secretRef (vault key)', 'secretRef（保险库键）'],
    secretFor: {
      smtp: ['secretRef — vault key for the SMTP password', 'secretRef — SMTP 密码的保险库键'],
      openSmtp: [
        'secretRef — optional (only if the server needs auth)',
        'secretRef — 可选（仅当服务器需要认证）',
      ],
      telegram: ['secretRef — vault key for the bot token', 'secretRef — 机器人令牌的保险库键'],
      webhook: ['secretRef — vault key for the webhook URL', 'secretRef — Webhook 地址的保险库键'],
    },
  },

  cloud: {
    description: [
      'Accounts synced into the cloud inventory (aws / gcp / azure). Credentials are referenced by `secretRef` — a vault key holding a `KEY=VAL` env blob or named profile — never inline. With no accounts, the ambient provider CLI credentials are used. Applies immediately.',
      '同步到云资源清单的账户（aws / gcp / azure）。凭据通过 `secretRef` 引用，即保险库中保存 `KEY=VAL` 环境变量或命名配置的键，从不直接保存。没有账户时，使用云厂商 CLI 的现有凭据。立即生效。',
    ],
    provider: ['Provider', '云厂商'],
    accountHead: ['Account / Project / Subscription', '账户 / 项目 / 订阅'],
    account: ['Account', '账户'],
    region: ['Region', '区域'],
    alias: ['alias', '别名'],
    regionHint: ['region (optional)', '区域（可选）'],
    vaultKey: ['vault key', '保险库键'],
    accounts: {
      aws: ['account id (123456789012)', '账户 ID（123456789012）'],
      gcp: ['project id', '项目 ID'],
      azure: ['subscription id', '订阅 ID'],
    },
    empty: [
      'No cloud accounts. Using ambient CLI credentials. Add one to inventory a specific account.',
      '没有云账户，正在使用 CLI 的现有凭据。添加账户可盘点指定账户的资源。',
    ],
    add: ['Add account', '添加账户'],
  },

  pellamar: {
    description: [
      'Connect Tovrel to a Pellamar server (a durable workflow-orchestration server) for durable, crash-resilient agent execution (runs resume from the last completed step), plan-execute determinism and enterprise event triggers from message queues. Start the server with `pellamar server start`. Its default address is `http://localhost:6767`. Auth is optional and stored only as a vault `secretRef`.',
      '将 Tovrel 连接到 Pellamar 服务器（持久化的工作流编排服务器），使 Agent 的执行可持久、可从崩溃中恢复（从最后完成的步骤继续），按计划确定性执行，并可由消息队列中的企业事件触发。使用 `pellamar server start` 启动服务器，默认地址为 `http://localhost:6767`。认证可选，仅以保险库 `secretRef` 的形式保存。',
    ],
    bridge: ['Bridge', '连接'],
    serverUrl: ['Server URL', '服务器地址'],
    secret: ['authSecretRef (vault key — optional)', 'authSecretRef（保险库键 — 可选）'],
    secretHint: [
      'vault key holding `PELLAMAR_AUTH_KEY` + `PELLAMAR_AUTH_SECRET` (only if the server has standalone auth on)',
      '保存 `PELLAMAR_AUTH_KEY` 和 `PELLAMAR_AUTH_SECRET` 的保险库键（仅当服务器启用了独立认证）',
    ],
    gain: ['What you get', '可获得的功能'],
    tools: [
      'Once configured, the agent gains 6 tools — `pellamar_health`, `pellamar_run`, `pellamar_status`, `pellamar_approve`, `pellamar_list`, `pellamar_stop` — a failed-execution trigger, and an executions dashboard panel. Ask the agent to "run X as a durable agent on Pellamar" and it will survive restarts and resume from the last step.',
      '配置后，Agent 会获得 6 个工具（`pellamar_health`、`pellamar_run`、`pellamar_status`、`pellamar_approve`、`pellamar_list`、`pellamar_stop`）、一个执行失败触发器和一个执行情况面板。让 Agent “在 Pellamar 上以持久方式运行 X”，它便能在重启后从最后一步继续。',
    ],
  },
} satisfies Texts;
