/** Texts by key. A store that is missing or full holds nothing and takes nothing; it never fails. */
export interface TextStore {
  get(key: string): string | null;
  /** False when the text was not stored. */
  set(key: string, text: string): boolean;
  remove(key: string): void;
  keys(): string[];
}

/** Private to this window and kept across its reloads. */
export const windowStore = forgiving(() => sessionStorage);

/** One for all windows, and written to disk by the browser: no secret goes in here. */
export const sharedStore = forgiving(() => localStorage);

/** The key of a token under its prefix; none for a blank token. */
export function keyOf(prefix: string, token: string): string | null {
  return token.trim() ? prefix + token.trim() : null;
}

/** What a JSON text holds; undefined for any other text. */
export function parseStoredJson(text: string | null): unknown {
  return text === null ? undefined : orElse(undefined, () => JSON.parse(text));
}

function forgiving(storage: () => Storage): TextStore {
  return {
    get: (key) => orElse(null, () => storage().getItem(key)),
    set: (key, text) =>
      orElse(false, () => {
        storage().setItem(key, text);
        return true;
      }),
    remove: (key) => orElse(undefined, () => storage().removeItem(key)),
    keys: () => orElse([], () => Object.keys(storage())),
  };
}

function orElse<Result>(fallback: Result, work: () => Result): Result {
  try {
    return work();
  } catch {
    // Every caller has a road without the store.
    return fallback;
  }
}
