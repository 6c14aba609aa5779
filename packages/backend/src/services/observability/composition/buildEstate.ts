/*
 * Assembles the GitOps, playbook and cloud services from the host's inputs and the vault. Settings
 * are reached through functions that read them anew on each call, so changed accounts or
 * connections count without a rebuild. The cloud refresh is returned as a function and not started
 * here.
 */
import { lintOk, lintPlaybook } from '../../automation/versions/lintPlaybook.ts';
import { PlaybookVersioning } from '../../automation/versions/PlaybookVersioning.ts';
import { CloudInventory } from '../../cloud/CloudInventory.ts';
import { cloudFetchers } from '../../cloud/cloudFetchers.ts';
import { createCloudRefresher } from '../../cloud/createCloudRefresher.ts';
import { GitOpsService } from '../../gitops/GitOpsService.ts';
import { readLiveEstate } from '../../gitops/readLiveEstate.ts';
import { resolveAlertSecret } from '../../secrets/resolveAlertSecret.ts';
import type { SecretsVault } from '../../secrets/SecretsVault.ts';
import type { Surroundings } from './Surroundings.ts';

/**
 * Stands in for missing connections, so that readers find an empty list for each kind.
 */
const NO_CONNECTIONS = { ssh: [], winrm: [], serial: [], proxies: [], tunnels: [] };

/** What there is to look after: saved connections and automation, versions of playbooks, machines in clouds. */
export function buildEstate(host: Surroundings, vault: SecretsVault) {
  const { automationManager, readSettings, guarded, log } = host;
  const getSettings = () => ({ connections: readSettings().connections ?? NO_CONNECTIONS });
  const readAccounts = () => readSettings().cloud?.accounts ?? [];
  const byCommandLine = cloudFetchers({
    readAccounts,
    // The vault is asked only when a fetcher needs the key, not while the services are built.
    resolveSecret: (key) => resolveAlertSecret(vault, key),
  });
  // The choice is made for each cloud: a host that supplies only fetchAwsInstances keeps the
  // fetchers from above for the other two.
  const cloud = new CloudInventory({
    fetchAwsInstances: host.fetchAwsInstances ?? byCommandLine.fetchAwsInstances,
    fetchGcpInstances: host.fetchGcpInstances ?? byCommandLine.fetchGcpInstances,
    fetchAzureVms: host.fetchAzureVms ?? byCommandLine.fetchAzureVms,
  });
  return {
    gitops: new GitOpsService({
      readLive: host.gitopsReadLive ?? (() => readLiveEstate({ getSettings, automationManager })),
      applyEntity: host.gitopsApplyEntity,
    }),
    playbooks: { versioning: new PlaybookVersioning(), lint: lintPlaybook, lintOk },
    cloud,
    refreshCloudAccounts: guarded('cloud refresh', createCloudRefresher(cloud, readAccounts, log)),
  };
}
