/** What a window's page may load and run: nothing that is not its own. */
export const CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: file:",
  "font-src 'self' data:",
  "frame-src 'self' blob: data:",
].join('; ');

export function isWebAddress(url: unknown): url is string {
  return typeof url === 'string' && /^https?:/.test(url);
}
