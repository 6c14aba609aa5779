const SHELL = /^(?:(?:r?ba|da|z|m?k|ya|a|t?c|fi|pw)?sh|ksh93)$/;

/** Whether a program is a shell, by its name or its path. */
export function isShellName(program: string): boolean {
  return SHELL.test(program.replace(/^\S*\//, ''));
}
