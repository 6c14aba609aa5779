type Formatter = (...values: never[]) => string;

/** One text in both languages. Since they stand side by side, neither table can lack what the other has. */
type Leaf = readonly [en: string, zh: string] | readonly [en: Formatter, zh: Formatter];

export interface Texts {
  readonly [key: string]: Leaf | Texts;
}

export type InOneLanguage<Group> = {
  readonly [Key in keyof Group]: Group[Key] extends Leaf ? Group[Key][0] : InOneLanguage<Group[Key]>;
};

/** A text with values in it; the Chinese one is held to the arguments of the English one. */
export function formatter<Values extends (string | number)[]>(
  en: (...values: Values) => string,
  zh: NoInfer<(...values: Values) => string>,
) {
  return [en, zh] as const;
}

export function lines(...all: string[]): string {
  return all.join('\n');
}

export function inLanguage<Group extends Texts>(group: Group, language: 'en' | 'zh'): InOneLanguage<Group> {
  const side = language === 'en' ? 0 : 1;
  const entries = Object.entries(group).map(([key, value]) => [
    key,
    Array.isArray(value) ? value[side] : inLanguage(value as Texts, language),
  ]);
  return Object.fromEntries(entries);
}
