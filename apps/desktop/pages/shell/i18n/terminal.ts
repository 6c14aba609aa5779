/*
 * Supplies the wording of the terminal view in English and Chinese: tab states, reconnecting,
 * command drafts, typing into several tabs, pasting and closing. Fixed texts are pairs of strings,
 * and texts that need a name, a number or a shortcut are pairs of functions handed to `formatter`.
 * `translations.ts` takes the whole object in as one area and derives a table for each language
 * from it.
 */
import { formatter, type Texts } from './bilingual.ts';

/**
 * English comes first in each pair, and the Chinese function takes its parameter type from the
 * English one. `reconnecting` exists twice: under `states` it is a plain word, at the top level it
 * needs the attempt number. `pasteRest` names its locale in each language, so digits aren't
 * grouped by the system's settings: 12345 gives "12,345 more characters follow." The plural in
 * `confirmCloseManyMessage` is fixed, and `confirmCloseMessage` has the wording for a single tab.
 */
export const terminal = {
  local: ['Local', '本地'],
  disconnected: formatter(
    (name: string) => `${name} is disconnected.`,
    (name) => `${name} 已断开连接。`,
  ),
  connecting: formatter(
    (name: string) => `Waiting for ${name}...`,
    (name) => `正在等待 ${name}…`,
  ),
  none: ['No Terminal', '没有终端'],
  states: {
    ready: ['ready', '就绪'],
    initializing: ['initializing', '正在启动'],
    reconnecting: ['reconnecting', '正在重新连接'],
    exited: ['exited', '已退出'],
    inactive: ['inactive', '未连接'],
  },
  reconnecting: formatter(
    (attempt: number) => `reconnecting (attempt ${attempt})…`,
    (attempt) => `正在重新连接（第 ${attempt} 次）…`,
  ),
  gaveUp: ['reconnect failed — click to retry', '重新连接失败 — 点击重试'],
  newTab: ['New Tab', '新建 Tab'],
  openLink: formatter(
    (key: string) => `${key}+click opens it`,
    (key) => `${key}+点击打开`,
  ),
  searchPlaceholder: ['Find in terminal...', '在终端中查找…'],
  commandDraftTitle: ['Command Draft', '命令草稿'],
  commandDraftPlaceholder: ['Describe the command for this tab...', '描述要在此 Tab 中执行的命令…'],
  commandDraftSend: ['Generate', '生成'],
  commandDraftShortcutDisabledHint: ['Shortcut disabled', '快捷键已禁用'],
  commandDraftPending: ['Drafting Command', '正在生成命令'],
  commandDraftFailed: ['Draft Failed', '生成失败'],
  commandDraftNoProfile: ['No Profile', '无配置方案'],
  commandDraftProfile: ['Model profile', '模型配置方案'],
  broadcastMember: ['Gets what is typed into its group', '会收到在其分组中键入的内容'],
  broadcastTo: formatter(
    (names: string) => `Also typed into ${names}`,
    (names) => `同时键入到 ${names}`,
  ),
  broadcastMissed: formatter(
    (names: string) => `Not typed into ${names}`,
    (names) => `未键入到 ${names}`,
  ),
  broadcastStop: ['Stop', '停止'],
  pasteLines: ['Paste Lines', '粘贴多行文本'],
  pasteRunsLines: [
    'Here, each line may run as soon as it is pasted.',
    '在此处，每一行都可能在粘贴后立即执行。',
  ],
  pasteRest: formatter(
    (length: number) => `${length.toLocaleString('en')} more characters follow.`,
    (length) => `后面还有 ${length.toLocaleString('zh-CN')} 个字符。`,
  ),
  pasteAndRun: ['Paste and Run', '粘贴并执行'],
  confirmCloseTitle: ['Close Terminal', '关闭终端'],
  confirmCloseMessage: [
    'Are you sure you want to close this terminal tab? Any running process will be terminated.',
    '确定要关闭此终端 Tab 吗？正在运行的进程将被终止。',
  ],
  commandDraftShortcutHint: formatter(
    (shortcut: string) => `Open with ${shortcut}`,
    (shortcut) => `按 ${shortcut} 打开`,
  ),
  confirmCloseManyMessage: formatter(
    (count: number) =>
      `Are you sure you want to close ${count} terminal tabs? Any running process will be terminated.`,
    (count) => `确定要关闭 ${count} 个终端 Tab 吗？正在运行的进程将被终止。`,
  ),
} satisfies Texts;
