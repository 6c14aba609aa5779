/**
 * Characters and endings that no name on Windows has, and the names of its devices. Behind a colon, the system would write
 * to a hidden stream of another file and tell of no failure, and a device swallows all.
 */
const UNNAMEABLE = /[<>:"|?*\x00-\x1f]|[. ]$|^(?:con|prn|aux|nul|(?:com|lpt)\d)(?:\.|$)/i;

/** Fails for the name of a new file or directory that Windows cannot have. */
export function refuseWindowsName(name: string): void {
  if (!UNNAMEABLE.test(name)) return;
  throw new Error(
    `Windows cannot have a file or directory called "${name}": no name there contains < > : " | ? or *, ends in a dot ` +
      'or blank, or is that of a device such as NUL. Give it another name first.',
  );
}
