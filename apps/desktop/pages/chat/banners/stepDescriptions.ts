/*
 * Puts steps into words for the banners: a description and a severity for one step, and a summary
 * for a group. `describeStepGroup` builds on the other two, as it describes the last step and
 * counts severities over all of them. Its branches run from streaming through failed and warning
 * to the quiet states, so the first that applies hides those below it. Nothing here keeps state;
 * the translated texts are passed in.
 */
import { type UiMessage, unseenEndOf } from '@tovrel/shared/chat/chatView.ts';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { parseDiff } from './parseDiff.ts';

const MAX_STEP_TEXT_LEN = 64;
const MAX_STEP_PATH_LEN = 56;
const MAX_GROUP_TEXT_LEN = 48;
const MAX_SUB_TOOL_TITLE_LEN = 40;

type Texts = TranslationTable['chat']['banners'];

export type StepSeverity = 'ok' | 'unseen' | 'warning' | 'failed';

/**
 * The ellipsis counts towards the limit: 70 characters with a limit of 64 become 63 and the mark.
 */
function truncate(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit - 1)}…` : text;
}

/** Keeps a short lead such as "Read: " and the end, where a path has its name. */
export function shortenSubToolTitle(title: string): string {
  if (title.length <= MAX_SUB_TOOL_TITLE_LEN) return title;
  const colon = title.indexOf(': ');
  // A lead is kept only if its colon stands at index 16 or before. At 16 the start is 21
  // characters long, so the slice below begins at -19 and the result has 40.
  const start = `${colon >= 0 && colon <= 16 ? title.slice(0, colon + 2) : ''}...`;
  return start + title.slice(start.length - MAX_SUB_TOOL_TITLE_LEN);
}

/** What a command waits for that has not begun yet. */
export function getAwaitedLine({ streaming, metadata }: UiMessage, texts: Texts): string | undefined {
  return streaming && metadata?.isLineAwaited ? texts.awaitsLine(metadata.tabName ?? '') : undefined;
}

export function getStepDescription(
  message: UiMessage,
  texts: Texts,
): {
  short: string;
  full: string;
  info?: string;
} {
  const { type, content, metadata = {} } = message;
  const where = metadata.tabName && texts.on(metadata.tabName);
  const describe = (lead: string, text: string, limit: number) => ({
    short: lead + truncate(text, limit),
    full: lead + text,
    info: where,
  });
  switch (type) {
    case 'command': {
      const unseen = unseenEndOf(metadata);
      // This `info` replaces the one from `describe`: an awaited line comes first, then the tab
      // and the unseen end, and undefined if there is neither.
      return {
        ...describe('$ ', content, MAX_STEP_TEXT_LEN),
        info:
          getAwaitedLine(message, texts) ??
          ([where, unseen && texts.unseenEnds[unseen]].filter(Boolean).join(' · ') || undefined),
      };
    }
    case 'tool_call': {
      const name = metadata.toolName || 'tool';
      // The name and its `: ` are taken off the limit, but the content gets at least 8 characters:
      // a name of 60 would leave only 2.
      return describe(
        content ? `${name}: ` : name,
        content,
        Math.max(8, MAX_STEP_TEXT_LEN - name.length - 2),
      );
    }
    case 'file_edit': {
      const { added, removed } = parseDiff(metadata.diff);
      const counts = added || removed ? `+${added}/-${removed}` : undefined;
      return {
        ...describe(
          `${texts.edits[metadata.action ?? 'edited']} `,
          metadata.filePath || content,
          MAX_STEP_PATH_LEN,
        ),
        info: [where, counts].filter(Boolean).join(' ') || undefined,
      };
    }
    default:
      return describe('', metadata.subToolTitle || content || 'sub_tool', MAX_STEP_TEXT_LEN);
  }
}

export function getStepSeverity({ type, metadata = {} }: UiMessage): StepSeverity {
  if (type === 'command') {
    // Checked before the exit code is judged, since an unseen end may carry one too, such as -1. A
    // command without a code yet lands here as well.
    if (metadata.unseen || metadata.exitCode === undefined) return 'unseen';
    return metadata.exitCode === 0 ? 'ok' : 'failed';
  }
  if (type === 'file_edit') return metadata.action === 'error' ? 'failed' : 'ok';
  if (type !== 'sub_tool') return 'ok';
  return ({ info: 'ok', warning: 'warning', error: 'failed' } as const)[metadata.subToolLevel ?? 'info'];
}

/** The header of a group of steps, which is never empty. */
export function describeStepGroup(
  steps: readonly UiMessage[],
  texts: Texts,
): {
  state: StepSeverity | 'streaming';
  text: string;
  info?: string;
} {
  // The assertion relies on a group with at least one step; an empty one would throw in
  // `getStepDescription`.
  const last = getStepDescription(steps.at(-1)!, texts);
  const lastText = truncate(last.short, MAX_GROUP_TEXT_LEN);
  const count = steps.length > 1 ? texts.steps(steps.length) : undefined;
  const countOf = (severity: StepSeverity) =>
    steps.filter((step) => getStepSeverity(step) === severity).length;
  const [failed, warnings, unseen] = [countOf('failed'), countOf('warning'), countOf('unseen')];
  const warningInfo = warnings > 0 ? texts.warnings(warnings) : undefined;
  const trouble = failed > 0 ? texts.failures(failed) : warningInfo;

  // Comes before the failures, so a group with a failed step still reads as streaming until the
  // last one ends. `trouble` is reached only by a single step, as several have a count.
  if (steps.some(({ streaming }) => streaming))
    return {
      state: 'streaming',
      text: lastText,
      info: getAwaitedLine(steps.at(-1)!, texts) ?? count ?? trouble,
    };
  if (failed > 0)
    return { state: 'failed', text: count ? `${texts.failed} · ${count}` : lastText, info: trouble };
  if (warnings > 0)
    return {
      state: 'warning',
      text: count ? `${texts.doneWithWarnings} · ${count}` : lastText,
      info: trouble,
    };
  const state = unseen > 0 ? 'unseen' : 'ok';
  if (!count) return { state, text: last.short, info: last.info };
  // Something still goes on in a tab, so the count stands without the word for done.
  if (steps.some(({ metadata }) => unseenEndOf(metadata) === 'went-on'))
    return { state, text: count, info: texts.unseenEnds['went-on'] };
  return { state, text: `${texts.done} · ${count}`, info: unseen > 0 ? texts.notSeen(unseen) : undefined };
}
