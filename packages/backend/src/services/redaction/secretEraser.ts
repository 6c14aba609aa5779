import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { mapChanged } from '../../util/mapChanged.ts';

const MARKER = '[REDACTED]';
/** Anything shorter stands in every other sentence, and erasing it would ruin a conversation. */
const MIN_SECRET_LENGTH = 4;
/** In a secret of several lines, a shorter one is a separator or a word. */
const MIN_LINE_LENGTH = 8;
/** What holds a record together, whatever a secret happens to equal. */
const STRUCTURE_FIELD = /^(id|type|role|name|url|.*(Id|_id))$/;

/** Takes known secrets out of records; what holds none stays the same object. */
export interface SecretEraser {
  erase<Value>(value: Value): Value;
  /** For the beginning of a longer text, which may end inside a secret. */
  erasePreview(preview: string): string;
}

export function secretEraser(secrets: Iterable<string>): SecretEraser {
  const spellings = [...secrets]
    .flatMap((secret) => [secret, ...linesOf(secret)])
    // As it was typed, inside a JSON text, and in a title.
    .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1), secret.replace(/\s+/g, ' ').trim()])
    .filter((spelling) => spelling.length >= MIN_SECRET_LENGTH)
    .sort((a, b) => b.length - a.length);
  const eraseText = (text: string) =>
    spellings.reduce((rest, spelling) => rest.replaceAll(spelling, MARKER), text);

  function erase(value: unknown): unknown {
    if (typeof value === 'string') return eraseText(value);
    if (Array.isArray(value)) return mapChanged(value, erase);
    if (!isPlainObject(value)) return value;
    const entries = Object.entries(value);
    const erased = mapChanged(entries, (entry): [string, unknown] => {
      const [field, member] = entry;
      const next = STRUCTURE_FIELD.test(field) ? member : erase(member);
      return next === member ? entry : [field, next];
    });
    return erased === entries ? value : Object.fromEntries(erased);
  }

  return {
    erase: erase as SecretEraser['erase'],
    erasePreview(preview) {
      const text = eraseText(preview);
      for (let start = 0; start <= text.length - MIN_SECRET_LENGTH; start++) {
        const end = text.slice(start);
        if (spellings.some((spelling) => spelling.startsWith(end))) return text.slice(0, start) + MARKER;
      }
      return text;
    },
  };
}

/** Each line by itself, since the text around a secret may break its lines in another way or leave out the last break. */
function linesOf(secret: string): string[] {
  const lines = secret.split(/[\r\n]+/).map((line) => line.trim());
  return lines.length > 1 ? lines.filter((line) => line.length >= MIN_LINE_LENGTH) : [secret.trim()];
}
