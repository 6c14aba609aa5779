import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { MASK } from './secretValues.ts';

/** A registry export without the value of any name that ends in "Password". */
export function hidePuttyPasswords(regContent: string): string {
  return regContent.replace(/^([ \t]*"[^"\r\n]*Password"[ \t]*=).*$/gim, '$1"[REDACTED]"');
}

/** The values with those of secret parameters masked; without the playbook nobody knows which, so all are. */
export function hideParamValues<Value>(
  values: Record<string, Value>,
  playbook: Pick<Playbook, 'params'> | undefined,
): Record<string, Value | typeof MASK> {
  const isSecret = (name: string) =>
    !playbook || playbook.params?.some((param) => param.secret && param.name === name);
  return Object.fromEntries(
    Object.entries(values).map(([name, value]) => [name, isSecret(name) ? MASK : value]),
  );
}
