import { errorText } from './errorText.ts';

/** What providers say of a conversation that is longer than their model takes, in lower case. */
const TOO_LONG = new RegExp(
  [
    'context[_ ](length|size|window|limit)',
    'maximum (context|prompt)',
    'model token limit',
    'too many tokens',
    '(prompt|input|conversation)( is)? too long',
    '(request|prompt|body) too large',
    'input length',
    'reduce the length',
    'token count.* exceeds',
    'exceeds max length',
    '(more than|exceed) max (message )?tokens',
    'longer than the maximum (model length|number of tokens)',
    'inputs` tokens',
    'must have less than \\d+ tokens',
  ].join('|'),
);

/** How they name what it does take. */
const LIMIT = new RegExp(
  [
    '(?:>|<=) (\\d+)',
    'length(?: is| of| of only|:) (\\d+)',
    'less than (\\d+)',
    'max size: (\\d+)',
    'limit(?: of|:)? (\\d+)\\b(?! \\+)',
    '(?:size|allowed|context length) \\((\\d+)',
    '\\[\\d+, (\\d+)\\]',
  ].join('|'),
);

/** No model that can work here takes less; such a number means something else. */
const LEAST_LIMIT = 1000;

/** Whether a text says so, be it of the conversation or of all that was sent within a minute. */
export function saysTooLong(text: string): boolean {
  return TOO_LONG.test(text);
}

/** Whether a shorter conversation would be taken. Too many tokens within a minute, which is a 429, say nothing of that. */
export function isTooLong(error: unknown): boolean {
  const text = errorText(error);
  return saysTooLong(text) && (!/\b429\b/.test(text) || text.includes('request too large'));
}

/** The tokens that the model takes, where the refusal names them. */
export function readTokenLimit(error: unknown): number | undefined {
  const number = LIMIT.exec(errorText(error).replace(/(?<=\d),(?=\d{3})/g, ''))
    ?.slice(1)
    .find(Boolean);
  return Number(number) >= LEAST_LIMIT ? Number(number) : undefined;
}
