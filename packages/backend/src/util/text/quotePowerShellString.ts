/** A text as a single-quoted PowerShell string. */
export function quotePowerShellString(text: string): string {
  return `'${escapePowerShellSingleQuotedString(text)}'`;
}

/** Typographic quotes would end the string as well. */
function escapePowerShellSingleQuotedString(text: string): string {
  return text.replace(/['\u2018-\u201b]/g, '$&$&');
}
