/*
 * Gathers the texts for connections, their forms and their empty lists, and joins the automation
 * texts to them in one object. Leaves are either pairs of fixed strings or pairs of functions made
 * by `formatter`; both are arrays of two, so `inLanguage` picks a side from them in the same way,
 * while groups are walked further. `formatter` takes its argument types from the English function
 * and holds the Chinese one to them, which is why only the English parameters carry types.
 */
import { formatter, type Texts } from './bilingual.ts';
import { automationForms } from './connectionsAutomation.ts';

/**
 * The automation texts are spread in last and only at the top level, so a key that both objects
 * had would take its whole value, nested group included, from `automationForms`. In
 * `discardMessage` an empty name is a case of its own: '' gives 'The new entry has changes that
 * are not saved.', while 'db' is put in quotes. The other formatters insert their value as it
 * comes, so `proxyInUse` expects names already joined into one string. Braces such as {{ var }}
 * stand in ordinary quotes and are shown literally.
 */
export const connections = {
  title: ['Connections', '连接'],
  ssh: ['SSH', 'SSH 连接'],
  winrm: ['WinRM', 'WinRM'],
  serial: ['Serial', '串口'],
  groups: ['Groups', '分组'],
  scripts: ['Scripts', '脚本'],
  scheduledTasks: ['Scheduled Tasks', '定时任务'],
  templates: ['Templates', '模板'],
  playbooks: ['Playbooks', '运维剧本'],
  triggers: ['Triggers', '触发器'],
  proxy: ['Proxy', '代理'],
  tunnels: ['Tunnels', '隧道'],
  manage: ['Manage Connections...', '管理连接…'],
  type: ['Type', '类型'],
  username: ['Username', '用户名'],
  targetHost: ['Target Host', '目标主机'],
  targetPort: ['Target Port', '目标端口'],
  jumpHost: ['Jump Host', '跳板机'],

  open: ['Open', '打开'],
  openChat: ['Open its chat', '打开对话'],
  saved: ['Saved', '已保存'],
  notSaved: ['Not saved', '未保存'],
  deleted: ['Deleted', '已删除'],
  discard: ['Discard', '放弃'],
  discardTitle: ['Discard changes?', '放弃更改？'],
  discardMessage: formatter(
    (name: string) => `${name ? `“${name}”` : 'The new entry'} has changes that are not saved.`,
    (name) => `${name ? `“${name}”` : '新条目'}有未保存的更改。`,
  ),
  replaceTitle: ['Replace newer changes?', '替换较新的更改？'],
  replaceMessage: [
    'What you have edited here has also been changed elsewhere since you opened it. Replace that with yours?',
    '你在此处编辑的内容自打开后已在别处被更改。要用你的内容替换它吗？',
  ],
  agentAsked: [
    'The agent has been asked. Its answer, or its question, is in the chat history.',
    '已交给 Agent。它的回答或提问可在对话历史中查看。',
  ],
  agentNeedsModel: [
    'The agent has no model yet. Add one under Settings → Model.',
    'Agent 尚无可用模型。请在“设置 → 模型”中添加。',
  ],
  none: formatter(
    (name: string) => `${name}: None`,
    (name) => `${name}：无`,
  ),
  authentication: ['Authentication', '认证方式'],
  group: ['Group', '分组'],
  noGroup: ['Group: (none)', '分组：（无）'],
  inGroup: formatter(
    (name: string) => `Group: ${name}`,
    (name) => `分组：${name}`,
  ),
  proxyInUse: formatter(
    (names: string) => `These connections go through it, and will connect without a proxy: ${names}`,
    (names) => `以下连接正在使用它，删除后将不经代理直接连接：${names}`,
  ),
  socksProxy: ['SOCKS proxy', 'SOCKS 代理'],

  empty: {
    ssh: ['No SSH connections yet.', '还没有 SSH 连接。'],
    winrm: ['No WinRM connections yet.', '还没有 WinRM 连接。'],
    serial: [
      "No serial connections yet. (They need the host's serial-port support.)",
      '还没有串口连接。（需要主机支持串口。）',
    ],
    proxies: ['No Proxies defined.', '尚未定义代理。'],
    tunnels: ['No Tunnels defined.', '尚未定义隧道。'],
    groups: [
      'No groups yet. Assign connections to a group via their Group selector.',
      '还没有分组。可在连接的“分组”选项中将其归入分组。',
    ],
    scripts: [
      "No scripts yet. Run a script's command on open tabs via run_fleet_command.",
      '还没有脚本。可通过 run_fleet_command 在已打开的标签页中运行脚本的命令。',
    ],
    scheduledTasks: [
      'No scheduled tasks yet. Use cron syntax (e.g. 0 2 * * *).',
      '还没有定时任务。请使用 cron 语法（例如 0 2 * * *）。',
    ],
    templates: [
      'No templates yet. Use Jinja-subset syntax ({{ var }}, {% for %}, {% if %}). Render/preview via the agent (manage_template).',
      '还没有模板。请使用 Jinja 子集语法（{{ var }}、{% for %}、{% if %}），通过 Agent（manage_template）渲染或预览。',
    ],
    playbooks: [
      'No playbooks yet. A playbook runs an ordered list of steps (commands, saved scripts, waits) against a target scope. Run it via the agent (run_playbook).',
      '还没有运维剧本。剧本在目标范围内按顺序执行一组步骤（命令、已保存的脚本、等待），通过 Agent（run_playbook）运行。',
    ],
    triggers: [
      'No triggers yet. A trigger watches terminal output (pattern), metrics (threshold), webhooks, or a schedule and fires a playbook or proposes a MOP change.',
      '还没有触发器。触发器监视终端输出（模式）、指标（阈值）、Webhook 或时间计划，然后运行剧本或提出 MOP 变更。',
    ],
  },

  putty: {
    import: ['Import PuTTY sessions (.reg)', '导入 PuTTY 会话（.reg）'],
    title: ['PuTTY import', 'PuTTY 导入'],
    imported: formatter(
      (count: number) => `Imported ${count} SSH connection(s).`,
      (count) => `已导入 ${count} 个 SSH 连接。`,
    ),
    nothingNew: ['No new SSH sessions found.', '未找到新的 SSH 会话。'],
    nothingNewInFile: ['No new SSH sessions found in the file.', '文件中未找到新的 SSH 会话。'],
    failed: ['Import failed', '导入失败'],
    unreadable: ['Could not parse file.', '无法解析文件。'],
  },

  sshForm: {
    authMethods: { password: ['Password', '密码'], privateKey: ['Private Key', '私钥'] },
    algorithms: ['Algorithms', '算法'],
    algorithmsPresets: {
      modern: ['Algorithms: Modern (default)', '算法：现代（默认）'],
      legacy: ['Algorithms: Legacy', '算法：旧版'],
      cisco: ['Algorithms: Cisco / Network gear', '算法：Cisco / 网络设备'],
    },
    forShells: [
      'For a switch, router or firewall choose "Cisco / Network gear".',
      '交换机、路由器或防火墙请选择“Cisco / 网络设备”。',
    ],
    forDevices: [
      'The device is sent only what is typed into the tab. It has no file panel and no monitor.',
      '只向设备发送在标签页中输入的内容。没有文件面板和监视器。',
    ],
    termType: ['TERM (default: xterm-256color)', 'TERM（默认：xterm-256color）'],
    notes: ['Notes (per-device knowledge)', '备注（关于此设备的知识）'],
    noTunnels: ['No tunnels defined', '尚未定义隧道'],
  },

  winrmForm: {
    domain: ['Domain (optional, e.g. CORP)', '域（可选，例如 CORP）'],
    transport: ['Transport', '传输方式'],
    transports: {
      http: ['Transport: HTTP / WinRM (5985)', '传输：HTTP / WinRM（5985）'],
      https: ['Transport: HTTPS / WinRM (5986)', '传输：HTTPS / WinRM（5986）'],
      psrp: ['Transport: PSRP (PowerShell Remoting, 5985)', '传输：PSRP（PowerShell 远程处理，5985）'],
    },
    auths: {
      basic: ['Auth: Basic (lab / workgroup)', '认证：Basic（实验室 / 工作组）'],
      ntlm: ['Auth: NTLMv2', '认证：NTLMv2'],
      negotiate: ['Auth: Negotiate (NTLM / Kerberos)', '认证：Negotiate（NTLM / Kerberos）'],
      kerberos: [
        'Auth: Kerberos (a ticket, over HTTPS; else NTLM)',
        '认证：Kerberos（需要票据和 HTTPS，否则使用 NTLM）',
      ],
    },
  },

  serialForm: {
    pathColumn: ['Path', '路径'],
    baudColumn: ['Baud', '波特率'],
    path: ['Device path (/dev/ttyUSB0 or COM3)', '设备路径（/dev/ttyUSB0 或 COM3）'],
    baudRate: ['Baud rate', '波特率'],
    parity: ['Parity', '校验'],
    parities: {
      none: ['Parity: none', '校验：无'],
      even: ['Parity: even', '校验：偶'],
      odd: ['Parity: odd', '校验：奇'],
    },
    flowControl: ['Flow control', '流控'],
    flowControls: {
      none: ['Flow: none', '流控：无'],
      'xon/xoff': ['Flow: XON/XOFF', '流控：XON/XOFF'],
      'rts/cts': ['Flow: RTS/CTS', '流控：RTS/CTS'],
    },
    notes: ['Notes', '备注'],
  },

  ...automationForms,
} satisfies Texts;
