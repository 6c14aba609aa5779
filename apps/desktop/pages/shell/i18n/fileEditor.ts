/*
 * Supplies the wording of the file editor, from loading and PDF paging to the questions asked
 * before text is lost or a file is replaced. Most leaves are fixed pairs; the two built with
 * `formatter` become functions once a language is picked, so a reader must call them with their
 * values.
 */
import { formatter, type Texts } from './bilingual.ts';

/**
 * `pdfPageLabel` takes the current page first and the total second: (3, 12) gives 'Page 3 / 12'
 * and '第 3 / 12 页'. Both are numbers, so the type check does not notice if they are swapped.
 */
export const fileEditor = {
  title: ['File Editor', '文件编辑器'],
  onMachine: formatter(
    (name: string) => `on ${name}`,
    (name) => `位于 ${name}`,
  ),
  searchPlaceholder: ['Find in file...', '在文件中查找…'],
  emptyHint: [
    'Double-click a file in the Files panel to open it here.',
    '在文件面板中双击文件，即可在此打开。',
  ],
  loadingPreview: ['Loading file...', '正在加载文件…'],
  previewErrorFallback: ['File preview is unavailable.', '无法预览文件。'],
  loadingPdf: ['Loading PDF...', '正在加载 PDF…'],
  renderingPdfPage: ['Rendering page...', '正在渲染页面…'],
  previousPdfPage: ['Previous', '上一页'],
  nextPdfPage: ['Next', '下一页'],
  zoomIn: ['Zoom In', '放大'],
  zoomOut: ['Zoom Out', '缩小'],
  pdfPageLabel: formatter(
    (page: number, pages: number) => `Page ${page} / ${pages}`,
    (page, pages) => `第 ${page} / ${pages} 页`,
  ),
  pdfRenderError: ['Failed to render PDF.', 'PDF 渲染失败。'],
  unsavedChanges: ['Unsaved', '未保存'],
  discardTitle: ['Discard Changes', '放弃更改'],
  discardMessage: [
    'This file holds text that has not been saved. Go on and lose that text?',
    '此文件中有尚未保存的文本。要继续并丢弃这些文本吗？',
  ],
  discard: ['Discard', '放弃'],
  changedFileConfirm: [
    'This file has changed since it was opened or saved here. Replace it with your text?',
    '此文件在此处打开或保存之后已被更改。要用你的文本替换它吗？',
  ],
  unreadFileConfirm: [
    'What this file holds now could not be read. Replace it with your text?',
    '无法读取此文件现在的内容。要用你的文本替换它吗？',
  ],
  replace: ['Replace', '替换'],
  fileSaved: ['File saved.', '文件已保存。'],
  saveErrorFallback: ['Failed to save file.', '文件保存失败。'],
  lossySaveRefused: [
    'This file is not valid UTF-8. Saving it here would destroy the characters that could not be read.',
    '此文件不是有效的 UTF-8。在此保存会损坏无法读取的字符。',
  ],
  openPanelFailed: [
    'Cannot open editor panel (layout limit reached).',
    '无法打开编辑器面板（已达布局上限）。',
  ],
} satisfies Texts;
