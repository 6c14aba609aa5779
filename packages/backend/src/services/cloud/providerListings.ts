/*
 * Turns the JSON listings of three cloud tools into one common resource shape. Each parser picks
 * the machine records out of the payload, passes over entries that are not plain objects, and maps
 * the provider's field names and spellings onto shared ones. The untouched record stays in `raw`.
 * Ids start with provider and account, and `CloudInventory` relies on that prefix to drop an
 * account's resources.
 */
import { randomUUID } from 'node:crypto';
import type { CloudResource } from '@tovrel/shared/observability/observability.ts';
import type { CloudProvider } from '@tovrel/shared/settings/settings.ts';
import { asList, asString } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';

/** The machines in the output of `aws ec2 describe-instances`. */
export function parseAwsInstances(payload: unknown, accountId = ''): CloudResource[] {
  // AWS groups its instances under reservations, so two levels of lists are flattened into one.
  const instances = recordsIn(asRecord(payload).Reservations).flatMap(({ Instances }) =>
    recordsIn(Instances),
  );
  return instances.map((instance) => {
    // AWS lists tags as Key/Value pairs; they become a plain record first, so that `readTags`
    // serves all three providers.
    const tagList = recordsIn(instance.Tags).filter(({ Key }) => asString(Key));
    const tags =
      tagList.length > 0
        ? readTags(Object.fromEntries(tagList.map(({ Key, Value }) => [Key, Value])))
        : undefined;
    // Dropping the zone's letter leaves the region: `eu-west-1b` becomes `eu-west-1`.
    return {
      id: resourceId('aws', accountId, instance.InstanceId),
      provider: 'aws',
      kind: 'instance',
      name: tags?.Name ?? asString(instance.InstanceId) ?? '',
      ...present({
        region: asString(asRecord(instance.Placement).AvailabilityZone)?.replace(/[a-z]$/, ''),
        state: asString(asRecord(instance.State).Name),
        machineType: asString(instance.InstanceType),
        privateIp: asString(instance.PrivateIpAddress),
        publicIp: asString(instance.PublicIpAddress),
        tags,
      }),
      raw: instance,
    };
  });
}

/** The machines in the output of `gcloud compute instances list`. */
export function parseGcpInstances(payload: unknown, accountId = ''): CloudResource[] {
  // Takes a bare list as well as an object that holds the list in `items`.
  return recordsIn(asRecord(payload).items ?? payload).map((instance) => {
    // Both addresses come from the first network interface; further ones remain in `raw` only.
    const [network] = recordsIn(instance.networkInterfaces);
    // Zone and machine type may be whole resource paths: `zones/us-central1-a` gives
    // `us-central1-a`, then the region `us-central1`.
    return {
      id: resourceId('gcp', accountId, instance.id ?? instance.name),
      provider: 'gcp',
      kind: 'instance',
      name: asString(instance.name) ?? '',
      ...present({
        region: lastSegment(instance.zone).replace(/-[a-z]$/, ''),
        state: asString(instance.status)?.toLowerCase(),
        machineType: lastSegment(instance.machineType),
        privateIp: asString(network?.networkIP),
        publicIp: asString(recordsIn(network?.accessConfigs)[0]?.natIP),
        tags: readTags(instance.labels),
      }),
      raw: instance,
    };
  });
}

/** The machines in the output of `az vm list`. */
export function parseAzureVms(payload: unknown, accountId = ''): CloudResource[] {
  return recordsIn(asRecord(payload).value ?? payload).map((machine) => {
    // Azure's API nests these members; its command-line tool may lift them to the top.
    const { provisioningState, hardwareProfile } = asRecord(machine.properties ?? machine);
    // A stopped machine has been provisioned successfully too.
    const powerState = asString(machine.powerState)?.replace(/^VM /, '');
    // The power state wins, so `VM running` gives `running`; the provisioning state stands in only
    // where there is none.
    return {
      id: resourceId('azure', accountId, machine.id ?? machine.name),
      provider: 'azure',
      kind: 'vm',
      name: asString(machine.name) ?? '',
      ...present({
        region: asString(machine.location),
        state: (powerState ?? asString(provisioningState))?.toLowerCase(),
        machineType: asString(asRecord(hardwareProfile).vmSize),
        tags: readTags(machine.tags),
      }),
      raw: machine,
    };
  });
}

function recordsIn(list: unknown): PlainObject[] {
  return asList(list).filter(isPlainObject);
}

/**
 * The random part keeps machines without an id of their own from overwriting each other in a map
 * keyed by id. It differs at every parse.
 */
function resourceId(provider: CloudProvider, accountId: string, ownId: unknown): string {
  return `${provider}:${accountId}:${ownId ?? randomUUID()}`;
}

function lastSegment(path: unknown): string {
  return asString(path)?.split('/').at(-1) ?? '';
}

/**
 * A tag whose value is no string keeps its key with an empty value, so filtering by key still
 * finds it.
 */
function readTags(tags: unknown): Record<string, string> | undefined {
  if (!isPlainObject(tags)) return undefined;
  return Object.fromEntries(Object.entries(tags).map(([key, value]) => [key, asString(value) ?? '']));
}
