/*
 * Supplies the help texts of the settings, each as an English and Chinese pair. Short texts are
 * plain strings, while those with several paragraphs or a list are passed piece by piece to
 * `lines`, once per language. Everything is built once, when the module loads, and no text takes a
 * value at run time. `satisfies Texts` checks the shape of the entries and still leaves the object
 * its own exact keys, so a misspelled key is a type error where a text is read.
 */
import { lines, type Texts } from './bilingual.ts';

/**
 * In each pair English comes first and Chinese second; both are strings, so the type check can't
 * notice a swapped pair. Where `lines` is used, both languages pass the same number of pieces in
 * the same order, which keeps the paragraphs matched. Limits and rules are written out by hand,
 * such as the 8 model loops in `runtimeThinkingCorrection` or the ports 1-65535 in
 * `wsGatewayPort`, so a change of behaviour has to be carried into both languages. Some advice
 * stands twice: `modelProfile` and `compactionModel` both state the image rule and the `maxTokens`
 * advice, and must be edited together.
 */
export const settingsTooltips = {
  language: [
    'Change the display language of the application interface.',
    '更改应用界面的显示语言。可选简体中文和英文。',
  ],
  tabDisplayMode: [
    lines(
      'Control how terminal, chat, filesystem, and monitor panel tabs are rendered.',
      '- Auto: switch to compact select mode only on narrow headers.',
      '- Expanded: always keep the horizontal tab strip.',
      '- Select: always use the single-tab stack selector.',
    ),
    lines(
      '控制终端、对话、文件和监控面板的 Tab 如何显示。',
      '- 自动：仅在标题栏较窄时切换为紧凑的下拉选择。',
      '- 展开：始终显示横向 Tab 栏。',
      '- Select：始终使用单个 Tab 的下拉选择器。',
    ),
  ],
  fontSize: ['Adjust the size of characters in the terminal (in pixels).', '调整终端字符的大小（像素）。'],
  lineHeight: ['Adjust the vertical spacing between lines in the terminal.', '调整终端各行之间的垂直间距。'],
  scrollback: [
    'The number of output lines to keep in memory. Older lines are discarded when this limit is reached.',
    '内存中保留的输出行数。达到上限后，较早的行会被丢弃。',
  ],
  copyOnSelect: [
    'When enabled, selecting text with the mouse will automatically copy it to the clipboard.',
    '启用后，用鼠标选中文本即自动复制到剪贴板。',
  ],
  rightClickToPaste: [
    'When enabled, right-clicking in the terminal will paste clipboard content. When disabled, it shows a context menu.',
    '启用后，在终端中单击右键会粘贴剪贴板内容；禁用时则显示右键菜单。',
  ],
  commandDraftShortcut: [
    'Click the shortcut field to record a binding for opening Command Draft in terminal tabs. Press Esc while recording to disable the shortcut entirely.',
    '点击快捷键输入框，录制在终端 Tab 中打开命令草稿的按键。录制时按 Esc 可完全禁用该快捷键。',
  ],
  cursorStyle: ['The visual appearance of the terminal cursor.', '终端光标的外观。'],
  cursorBlink: ['Whether the terminal cursor should blink.', '终端光标是否闪烁。'],
  recursionLimit: [
    'The maximum number of steps the Agent can take in a single task. Increase this if you encounter "Recursion limit reached" errors. Setting to maximum enables infinite steps.',
    'Agent 在单个任务中最多可执行的步数。遇到“Recursion limit reached”错误时可调高此值。设为最大值则不限步数。',
  ],
  debugMode: [
    'Enable debug-oriented persistence and diagnostics. Currently this keeps additional_kwargs.__raw_response in backend exported messages; outgoing model inputs still strip raw payloads.',
    '启用用于调试的持久化与诊断。目前会在后端导出的消息中保留 additional_kwargs.__raw_response；发送给模型的输入仍会去除原始数据。',
  ],
  chatDisplayMode: [
    lines(
      'Control how agent tool activity is displayed in the chat panel.',
      '- Classic: full expandable banners for each tool call, file edit, and command.',
      '- Seamless Agent: consecutive tool calls are grouped into a single compact banner; approval requests and alerts float above the input area.',
    ),
    lines(
      '控制 Agent 的工具活动在对话面板中如何显示。',
      '- 经典：每次工具调用、文件编辑和命令都显示为可展开的完整卡片。',
      '- 无缝 Agent：连续的工具调用合并为一张紧凑卡片；审批请求和告警悬浮在输入区上方。',
    ),
  ],
  preventSleepWhileRunning: [
    'Keep the computer awake while any chat session is running. The screen may still turn off, but idle system sleep is blocked until the run finishes or this setting is disabled.',
    '只要有对话在运行，就让电脑保持唤醒。屏幕仍可能关闭，但在运行结束或关闭此设置之前，系统不会因空闲而休眠。',
  ],
  wsGatewayAccess: [
    lines(
      'Control websocket RPC exposure.',
      '- Localhost only: bind to 127.0.0.1 and only accept local connections.',
      '- Internet: bind to 0.0.0.0 so LAN/public interfaces can connect (subject to OS firewall).',
      '- Disabled: do not start websocket listener.',
      'While the port is open, every user of this computer, and every web page served from a loopback address, can type into the open tabs without a token. "Disabled" closes it.',
    ),
    lines(
      '控制 WebSocket RPC 的开放范围。',
      '- 仅本机：绑定 127.0.0.1，只接受本机连接。',
      '- 互联网：绑定 0.0.0.0，局域网和公网均可连接（受系统防火墙限制）。',
      '- 已禁用：不启动 WebSocket 监听。',
      '端口开放期间，本机的每个用户，以及从回环地址提供的每个网页，都可以不用令牌就在打开的标签页中输入。选择“已禁用”可关闭端口。',
    ),
  ],
  wsGatewayPort: [
    'Websocket listener port (1-65535). Changes apply immediately for localhost/internet modes.',
    'WebSocket 监听端口（1-65535）。在仅本机和互联网模式下，更改立即生效。',
  ],
  wsGatewayCidrs: [
    'Enter allowed IP ranges in CIDR notation, one per line or comma-separated (e.g., 192.168.1.0/24, 10.0.0.0/8). Only connections from these IP ranges will be allowed.',
    '以 CIDR 格式输入允许的 IP 范围，每行一个或用逗号分隔（例如 192.168.1.0/24, 10.0.0.0/8）。只有来自这些范围的连接才会被接受。',
  ],
  mobileWebServer: [
    'Start a local HTTP server to serve the mobile web interface on your local network. Requires the WebSocket gateway to be accessible from the network.',
    '启动本地 HTTP 服务，在局域网内提供移动端 Web 界面。要求 WebSocket 网关可从网络访问。',
  ],
  runtimeThinkingCorrection: [
    'Run a background thinking-model audit every 8 model loops. If it detects the trajectory is off-track, it injects a correction constraint before a later model request.',
    '每 8 轮模型循环在后台用思考模型审计一次。若发现执行偏离目标，会在之后的模型请求前注入纠偏约束。',
  ],
  taskFinishGuard: [
    'Before ending, run a strict completion audit to verify the task is truly finished. If disabled, the agent can end immediately when no tool call is produced.',
    '结束前进行严格的完成度审计，确认任务确已完成。禁用后，Agent 在不再调用工具时即可直接结束。',
  ],
  firstTurnThinkingModel: [
    'If enabled, the first model_request in each run uses the Thinking model, then all later model_request steps revert to the Global model.',
    '启用后，每次运行的第一个 model_request 使用思考模型，之后的 model_request 均恢复使用全局模型。',
  ],
  execCommandActionModel: [
    'If enabled, the action model runs a parallel audit on exec_command to determine whether the command should switch from wait to nowait mode. Requires an Action Model to be configured in the active profile.',
    '启用后，动作模型会并行审计 exec_command，判断命令是否应从 wait 切换为 nowait 模式。需要在当前方案中配置动作模型。',
  ],
  writeStdinActionModel: [
    'If enabled, the action model inspects each write_stdin call before execution and can block it if the intent appears incorrect (e.g., wrong key sequence). Requires an Action Model to be configured in the active profile.',
    '启用后，动作模型会在每次 write_stdin 执行前进行检查，意图有误（例如按键序列错误）时可将其拦截。需要在当前方案中配置动作模型。',
  ],
  themeCustom: [
    'Open the JSON configuration file for custom themes. You can define your own color schemes here.',
    '打开自定义主题的 JSON 配置文件，可在其中定义自己的配色方案。',
  ],
  themeReload: [
    'Manually reload the custom theme file to apply your latest JSON changes.',
    '手动重新加载自定义主题文件，以应用最新的 JSON 修改。',
  ],
  modelAdd: [
    'Configure AI model providers. Currently, only [OpenAI API Compatible] interfaces are supported (e.g., DeepSeek, Claude, Local LLMs).',
    '配置 AI 模型服务商。目前仅支持【兼容 OpenAI API】的接口（例如 DeepSeek、Claude、本地大模型）。',
  ],
  modelProfile: [
    lines(
      'Profiles are configured after adding Base Models. You can assign different models to specific tasks:',
      '1. [Global Model]: The core model for regular chat and task processing. If you want to use the same model for everything, just set this and leave others as None.',
      '2. [Thinking Model]: Used only in "Thinking Mode" for deep reasoning and complex planning.',
      '3. [Action Model]: Specifically used to decide how commands should be executed (e.g., judging if a command will hang and should run asynchronously).',
      '4. [Compaction Model]: Used only to summarize older conversation history during long-context compaction.',
      '',
      '[IMPORTANT]: It is currently NOT recommended to use models with native "Chain of Thought" (CoT) (like o1, r1) as Global or Action models. This will make responses very slow, and the app does not yet support displaying their internal reasoning chains.',
      '',
      '[IMAGE RULE]: If any configured model in the profile does not support image inputs, all model invocations in that profile will receive a text-only history.',
      '',
      '[COMPACTION NOTE]: Prefer a text-capable Compaction Model whose maxTokens is greater than or equal to the Global Model.',
    ),
    lines(
      '添加基础模型后即可设置配置方案，为不同任务指定不同的模型：',
      '1.【全局模型】：处理日常对话和任务的核心模型。若所有任务都用同一个模型，只需设置此项，其余保持 None。',
      '2.【思考模型】：仅在“思考模式”下用于深度推理和复杂规划。',
      '3.【动作模型】：专门决定命令的执行方式（例如判断命令是否会阻塞、是否应异步运行）。',
      '4.【压缩模型】：仅在长上下文压缩时用于总结较早的对话历史。',
      '',
      '【重要】：目前不建议将自带“思维链”（CoT）的模型（如 o1、r1）用作全局模型或动作模型。这会使响应非常缓慢，且应用暂不支持显示其内部推理过程。',
      '',
      '【图片规则】：只要方案中有任一模型不支持图片输入，该方案的所有模型调用都只会收到纯文本历史。',
      '',
      '【压缩说明】：建议选用支持文本、且 maxTokens 不小于全局模型的压缩模型。',
    ),
  ],
  compactionModel: [
    'Used only for history compaction summaries. If any configured model in this profile does not support images, all model invocations in the profile will receive image-free history. Prefer a Compaction Model whose maxTokens is greater than or equal to the Global Model.',
    '仅用于生成历史压缩摘要。只要此方案中有任一模型不支持图片，该方案的所有模型调用都会收到不含图片的历史。建议选用 maxTokens 不小于全局模型的压缩模型。',
  ],
  reviewModel: [
    "The review/checker model independently verifies the action model's output for correctness, completeness, safety, compliance, and accuracy. If NOT specified, reviews are skipped entirely (fast output mode).",
    '审查模型会独立核对动作模型的输出是否正确、完整、安全、合规、准确。如未指定，则完全跳过审查（快速输出模式）。',
  ],
  reviewMode: [
    'strict: block on any issue (escalate to human). advisory: flag issues but allow. auto-approve: skip review for low-risk actions.',
    '严格：有任何问题即拦截（交由人工处理）。建议：提示问题但放行。自动批准：低风险操作跳过审查。',
  ],
  fallbackModels: [
    "Ordered list. When the primary model's provider fails (rate limit, 5xx, network, auth), the same request is retried against each fallback in order. Context-length and bad-request errors never fail over. Leave empty to disable.",
    '有序列表。当主模型的服务商出错（限流、5xx、网络、认证）时，同一请求会按顺序用各备用模型重试。上下文超长和无效请求的错误不会转移。留空即停用。',
  ],
  mcpConfig: [
    lines(
      'Open the MCP (Model Context Protocol) config. Use this to connect external tools like Google Search or File Indexers.',
      '',
      'NOTE: The app may not automatically find your system PATH. When configuring mcpServers, please use [ABSOLUTE PATHS] for the command field (e.g., npm, node, uv, python)!',
      'Example: Use "/usr/local/bin/node" instead of just "node".',
    ),
    lines(
      '打开 MCP（Model Context Protocol）配置，用于接入 Google 搜索、文件索引等外部工具。',
      '',
      '注意：应用可能无法自动获取系统 PATH。配置 mcpServers 时，command 字段（例如 npm、node、uv、python）请使用【绝对路径】！',
      '示例：请写 "/usr/local/bin/node"，而不是 "node"。',
    ),
  ],
  skills: [
    lines(
      'Skills are predefined instruction templates for complex tasks. AI loads them to perform better in specific domains.',
      '',
      'Tovrel scans the following directories for skills:',
      '1. [Tovrel Custom]: User-created skills (stored in Tovrel data directory).',
      '2. [Compatible with other agents]: ~/.claude/skills, ~/.agents/skills, and platform-specific config paths.',
      '',
      'Note: For skills outside the "Tovrel Custom" folder, please manage (edit/delete) them manually in your file explorer.',
    ),
    lines(
      '技能是为复杂任务预设的指令模板。AI 加载技能后，在特定领域表现更好。',
      '',
      'Tovrel 会扫描以下目录中的技能：',
      '1.【Tovrel 自定义】：用户创建的技能（保存在 Tovrel 数据目录中）。',
      '2.【兼容其他 Agent】：~/.claude/skills、~/.agents/skills 以及各平台的配置路径。',
      '',
      '注意：“Tovrel 自定义”文件夹之外的技能，请在文件管理器中手动编辑或删除。',
    ),
  ],
  memory: [
    'Memory uses the default memory.md when no Agent Setting is active. Saved Agent Settings use their own memory file, and the active file is injected into each session system prompt when memory is enabled.',
    '未启用任何 Agent Setting 时，记忆使用默认的 memory.md。已保存的 Agent Setting 各有自己的记忆文件；启用记忆后，当前文件会注入每个会话的系统提示词。',
  ],
  sessionLogging: [
    'Record terminal output to disk per session (plain files under the data dir). Recorded sessions are searchable via the session-log tools and replayable as evidence. Switching this on or off takes effect when Tovrel is next started.',
    '按会话将终端输出记录到磁盘（数据目录下的纯文本文件）。已记录的会话可通过会话日志工具搜索，并可回放作为凭证。开启或关闭后，下次启动 Tovrel 时生效。',
  ],
  accessTokens: [
    'Configure websocket gateway exposure and port, and manage access tokens for remote clients. Tokens are shown in plaintext only once when created, and only salted hashes are stored on disk.',
    '配置 WebSocket 网关的开放范围和端口，并管理远程客户端的访问令牌。令牌明文仅在创建时显示一次，磁盘上只保存加盐哈希。',
  ],
} satisfies Texts;
