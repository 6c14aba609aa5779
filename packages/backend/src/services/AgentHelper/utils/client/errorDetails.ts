import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/** The details text of an "error" event: what the provider said, the status, and where it happened. */
export function extractErrorDetails(error: unknown): string {
  const { error: provider, status, cause, stack } = Object(error) as Record<string, unknown>;
  return [
    isPlainObject(provider) ? describeProviderError(provider) : '',
    status ? `Status: ${status}\n` : '',
    typeof cause === 'string' ? `${cause}\n\n` : '',
    `Stack Trace:\n${stack || String(error)}`,
  ].join('');
}

function describeProviderError(provider: Record<string, unknown>): string {
  const raw = isPlainObject(provider.metadata) ? provider.metadata.raw : undefined;
  if (raw) {
    try {
      const value: unknown = typeof raw === 'string' ? JSON.parse(raw) : raw;
      return `Provider Error:\n${JSON.stringify(value, null, 2)}\n\n`;
    } catch {
      return `Provider Error (Raw):\n${raw}\n\n`;
    }
  }
  return provider.message ? `Provider Message: ${provider.message}\n\n` : '';
}
