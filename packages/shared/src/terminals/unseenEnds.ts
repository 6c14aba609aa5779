/**
 * Why a command's exit code was not seen: its shell told none, its session ended first, or nobody waited any longer and
 * it went on in its tab.
 */
export type UnseenEnd = 'unreported' | 'session-ended' | 'went-on';

/** How the model reads it, behind what the command has printed. */
export const UNSEEN_END_NOTES: Record<UnseenEnd, string> = {
  unreported: '[Exit code not seen: whether the command succeeded is unknown.]',
  'session-ended': '[Exit code not seen: the session of the tab ended first.]',
  'went-on': '[Exit code not seen: the command goes on in the tab.]',
};
