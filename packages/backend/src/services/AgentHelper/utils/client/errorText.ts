import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

/** Everything that an error says about its cause, in lower case: messages, codes and statuses. */
export function errorText(error: unknown): string {
  if (typeof error !== 'object' || error === null) return '';
  const { message, error: provider, code, status, statusCode, cause } = error as Record<string, unknown>;
  const texts = [
    message,
    isPlainObject(provider) && provider.message,
    code,
    typeof status === 'number' && String(status),
    typeof statusCode === 'number' && String(statusCode),
    typeof cause === 'object' && cause !== null && 'code' in cause && cause.code,
  ];
  return texts
    .filter((text) => typeof text === 'string')
    .join(' ')
    .toLowerCase();
}
