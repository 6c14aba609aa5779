/*
 * Holds the texts of the chat as plain data: nested groups whose leaves are pairs, English first
 * and Chinese second. `inLanguage` walks such a group, keeps its keys and takes index 0 or 1 of
 * each pair, so position alone decides the language. Every leaf here is a pair of fixed strings,
 * so a reader gets text and never a function to call.
 */
import type { Texts } from './bilingual.ts';

/**
 * `satisfies Texts` checks that each leaf is a full pair, yet keeps the exact keys in the type,
 * which `InOneLanguage` needs to map them; an annotation of `Texts` would reduce them to any
 * string. Swapped languages still compile, as both sides are strings. For example, `history.title`
 * becomes 'Chat History' for 'en' and '对话历史' for 'zh'. `history.messages` is a bare noun with no
 * place for a count.
 */
export const chat = {
  confirmCloseTitle: ['Close Chat', '关闭对话'],
  confirmCloseMessage: [
    'This chat holds text that has not been sent. Close it and lose that text?',
    '此对话中有尚未发送的文本。要关闭对话并丢弃这些文本吗？',
  ],
  placeholder: ['Type a command/question, or output @ refs...', '输入命令或问题，或用 @ 引用…'],
  searchPlaceholder: ['Find in current chat...', '在当前对话中查找…'],
  dragHint: ['Long-press the header and drag to move this panel', '长按标题栏并拖动，可移动此面板'],
  unseenEnds: {
    unreported: ['exit code not seen', '未得知退出码'],
    'session-ended': ['session ended first', '会话提前结束'],
    'went-on': ['goes on in the tab', '在标签页中继续运行'],
  },
  addModel: ['Add a model', '添加模型'],
  newSession: ['New session', '新建会话'],
  history: {
    title: ['Chat History', '对话历史'],
    exportMenuTitle: ['Export History', '导出历史'],
    exportSimple: ['Export history', '导出历史记录'],
    exportDetailed: ['Export detailed JSON history', '导出详细的 JSON 历史记录'],
    copySessionId: ['Copy Session ID', '复制 Session ID'],
    searchPlaceholder: ['Search session names...', '搜索会话名称…'],
    clearSearch: ['Clear search', '清除搜索'],
    searchNoResults: ['No matching sessions found', '没有匹配的会话'],
    loading: ['Loading...', '加载中…'],
    empty: ['No chat history yet', '暂无对话历史'],
    messages: ['messages', '条消息'],
    deleteSession: ['Delete session', '删除会话'],
    renameSession: ['Rename session', '重命名会话'],
    deleteSelected: ['Delete', '删除'],
    selectAll: ['Select all', '全选'],
    confirmDeleteTitle: ['Delete Chat History', '删除对话历史'],
    confirmDeleteMessage: [
      'Are you sure you want to delete the selected chat history? This action cannot be undone.',
      '确定要删除选中的对话历史吗？此操作无法撤销。',
    ],
    confirmDeleteSingle: [
      'Are you sure you want to delete this chat session? This action cannot be undone.',
      '确定要删除此会话吗？此操作无法撤销。',
    ],
  },
  rollback: {
    title: ['Confirm Rollback', '确认回退'],
    message: [
      'This action cannot be undone. It will delete this message and all subsequent messages. Continue?',
      '此操作无法撤销，将删除这条消息及其后的所有消息。要继续吗？',
    ],
    confirm: ['Rollback', '回退'],
    cancel: ['Cancel', '取消'],
  },
  queue: {
    modeQueue: ['Queue', '队列'],
    modeNormal: ['Normal', '普通'],
    editConfirmTitle: ['Replace current input?', '要替换当前输入吗？'],
    editConfirmMessage: [
      'Your input box already has content. Continuing will replace it. Proceed?',
      '输入框中已有内容，继续操作会将其替换。要继续吗？',
    ],
    editConfirm: ['Replace and Edit', '替换并编辑'],
    editCancel: ['Cancel', '取消'],
  },
} satisfies Texts;
