/** SFTP reports a missing file as status 2. */
const MISSING_CODES: readonly unknown[] = ['ENOENT', 2, '2'];

/** Whether a failure says that `path` is not there. The path's own words, which the message may quote, do not count. */
export function isPathMissingError(failure: unknown, path = ''): boolean {
  const { code, message }: { code?: unknown; message?: unknown } = Object(failure);
  const text = typeof message === 'string' ? message : String(failure ?? '');
  return (
    MISSING_CODES.includes(code) || /no such file|not found|cannot find/i.test(text.replaceAll(path, ''))
  );
}
