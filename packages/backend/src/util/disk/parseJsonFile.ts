import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

/** Reads the text of a JSON file that people also edit: some editors put a byte-order mark before it. */
export function parseJsonFile(text: string): unknown {
  const json = text.replace(/^\uFEFF/, '');
  try {
    return JSON.parse(json);
  } catch (error) {
    // The parser quotes the text around its complaint, which may be a password on its way into a log.
    const [complaint = '', quoted] = (error as Error).message.split(/, (?:\.\.\.)?"/);
    // Where it quotes, it does not name the place.
    throw new SyntaxError(
      quoted === undefined ? complaint : `${complaint} in JSON at ${findStrayToken(json)}`,
    );
  }
}

/** The same for a file that must hold an object. */
export function parseJsonObject(text: string): PlainObject {
  const document = parseJsonFile(text);
  if (!isPlainObject(document)) throw new Error('The document is not a JSON object.');
  return document;
}

/** A text that is cut off before the stray character is merely unfinished; one that holds it is wrong. */
function findStrayToken(json: string): string {
  let [sound, wrong] = [0, json.length];
  while (wrong - sound > 1) {
    const middle = (sound + wrong) >> 1;
    if (hasStrayToken(json.slice(0, middle))) wrong = middle;
    else sound = middle;
  }
  const before = json.slice(0, sound).split('\n');
  return `position ${sound} (line ${before.length} column ${before.at(-1)!.length + 1})`;
}

function hasStrayToken(json: string): boolean {
  try {
    JSON.parse(json);
    return false;
  } catch (error) {
    return (error as Error).message.startsWith('Unexpected token');
  }
}
