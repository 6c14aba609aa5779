import { RE2JS } from 're2js';

/**
 * A user's regular expression as a search that takes time linear in the text, or nothing when it does not
 * compile. Look-arounds and back-references do not.
 */
export function tryCompilePattern(pattern: string): ((text: string) => boolean) | undefined {
  try {
    const compiled = RE2JS.compile(RE2JS.translateRegExp(pattern));
    return (text) => compiled.matcher(text).find();
  } catch {
    return undefined;
  }
}
