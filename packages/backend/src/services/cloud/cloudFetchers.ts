/*
 * Builds one function per cloud provider that runs the provider's tool and answers its parsed
 * listing. The settings are read anew at each call, so a changed region or secret reference holds
 * from the next fetch on. Fetching and `commandFor` share one argument builder, which keeps the
 * announced command equal to the one run. Secrets travel apart from the arguments, as variables,
 * so `commandFor` does not show them.
 */
import type { CloudAccountSettings } from '@tovrel/shared/settings/settings.ts';
import type { CloudAccount, CloudFetchers } from './CloudInventory.ts';
import { runCliJson } from './runCliJson.ts';

const ASSIGNMENT = /^\s*([A-Za-z_]\w*)\s*=(.*)/s;

export interface CloudFetcherDeps {
  readAccounts(): readonly CloudAccountSettings[];
  /** Nothing while the vault is locked or lacks the key; the tool then finds its own credentials. */
  resolveSecret(key: string): string | undefined;
}

/** Fetchers that ask each provider's own command-line tool, with the region and credentials of the settings. */
export function cloudFetchers({ readAccounts, resolveSecret }: CloudFetcherDeps): CloudFetchers {
  // A `CloudAccount` carries neither region nor secret reference; one that the settings lack is
  // fetched without both.
  const findSaved = ({ provider, accountId }: CloudAccount) =>
    readAccounts().find((entry) => entry.provider === provider && entry.accountId === accountId);
  const fetcher = (program: string, argumentsFor: (accountId: string, region?: string) => string[]) => {
    const listArguments = (account: CloudAccount) =>
      argumentsFor(account.accountId, findSaved(account)?.region);
    const fetch = async (account: CloudAccount, signal?: AbortSignal) => {
      const secretRef = findSaved(account)?.secretRef;
      const secret = secretRef && resolveSecret(secretRef);
      return runCliJson(program, listArguments(account), readVariables(secret ?? ''), signal);
    };
    return Object.assign(fetch, {
      commandFor: (account: CloudAccount) => [program, ...listArguments(account)],
    });
  };
  // The AWS command leaves the account id out, since the credentials decide the account. The Azure
  // one ignores the region.
  return {
    fetchAwsInstances: fetcher('aws', (_accountId, region) => [
      ...['ec2', 'describe-instances', '--output', 'json'],
      ...(region ? ['--region', region] : []),
    ]),
    fetchGcpInstances: fetcher('gcloud', (accountId, region) => [
      ...['compute', 'instances', 'list', '--format', 'json', '--project', accountId],
      ...(region ? ['--filter', `zone~^${region}`] : []),
    ]),
    fetchAzureVms: fetcher('az', (accountId) => [
      ...['vm', 'list', '--show-details', '--output', 'json'],
      ...['--subscription', accountId],
    ]),
  };
}

/** The secret's NAME=value lines; any other line is passed over. */
function readVariables(secret: string): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const line of secret.split('\n')) {
    // The value starts after the first equals sign: `KEY = a=b` gives KEY the value `a=b`. A
    // repeated name keeps its last value.
    const [, name, value = ''] = ASSIGNMENT.exec(line) ?? [];
    if (name) variables[name] = value.trim();
  }
  return variables;
}
