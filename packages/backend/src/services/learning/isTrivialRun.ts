const SMALL_TALK = /^(?:1\s*\+\s*1|hello|hi|hey|ok|thanks|ping|pong)\s*[.!?]*$/i;

/** A shorter request hardly tells of a failure, unless it names a path or one of `WORK_WORDS`. */
const MIN_REQUEST_LENGTH = 8;
const WORK_WORDS = /[/\\]|\b(?:error|fail|join|install|patch)\b/i;

/** Whether a run has nothing to teach: it did not fail, and nothing was asked of it. */
export function isTrivialRun(inputPreview = '', error = ''): boolean {
  const input = inputPreview.trim();
  if (input === '') return error === '';
  if (error.trim() !== '') return false;
  return SMALL_TALK.test(input) || (input.length < MIN_REQUEST_LENGTH && !WORK_WORDS.test(input));
}
