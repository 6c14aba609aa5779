/*
 * Runs the cloud inventory against small shell scripts that stand in for the providers' command
 * line tools, so arguments, credentials and failures are tested through real processes. The
 * parsers are then tested directly on the same sample listings, and the last test covers how a
 * change of accounts and a sync in progress affect each other. No cloud account is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CloudAccountSettings, CloudProvider } from '@tovrel/shared/settings/settings.ts';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { CloudInventory } from './CloudInventory.ts';
import { cloudFetchers } from './cloudFetchers.ts';
import { createCloudRefresher } from './createCloudRefresher.ts';
import { parseAwsInstances, parseAzureVms, parseGcpInstances } from './providerListings.ts';

/**
 * The second instance has nothing but an id, and the tags include one without a value and one
 * without a key, to show what the parser does with gaps.
 */
const AWS = {
  Reservations: [
    {
      Instances: [
        {
          InstanceId: 'i-1',
          InstanceType: 't3.micro',
          State: { Name: 'running' },
          Placement: { AvailabilityZone: 'eu-west-1b' },
          PrivateIpAddress: '10.0.0.1',
          Tags: [{ Key: 'Name', Value: 'web' }, { Key: 'team' }, { Value: 'lost' }],
        },
        { InstanceId: 'i-2' },
      ],
    },
  ],
};
const GCP = [
  {
    id: '7',
    name: 'db',
    zone: 'zones/europe-west1-b',
    status: 'RUNNING',
    machineType: 'types/e2-small',
    networkInterfaces: [{ networkIP: '10.0.0.2', accessConfigs: [{ natIP: '192.0.2.1' }] }],
    labels: { team: 'data' },
  },
];
const AZURE_STATE = { provisioningState: 'Succeeded', hardwareProfile: { vmSize: 'B1s' } };
const AZURE = [{ name: 'ad', location: 'westeurope', tags: null, properties: AZURE_STATE }];

const saved = (provider: CloudProvider, accountId: string, more?: object): CloudAccountSettings => ({
  id: accountId,
  provider,
  accountId,
  name: accountId,
  enabled: true,
  ...more,
});

/**
 * Builds a script that prints the listing only if its arguments and the KEY variable, joined by
 * "|", are exactly as expected; otherwise it exits with 2. The JSON stands in single quotes, so a
 * listing must not contain an apostrophe.
 */
const printWhen = (expected: string, listing: unknown) =>
  `[ "$*|$KEY" = '${expected}' ] || { echo "unknown: $*" >&2; exit 2; }; echo '${JSON.stringify(listing)}'`;

test("each provider's tool is asked with the account's region and credentials, and one failure stops no other", async (t) => {
  // The seventh argument of az is the subscription. For "chatty" the tool succeeds but prints text
  // that is no JSON, whereas "gone" fails the comparison and exits with 2.
  programsOnPath(t, {
    aws: printWhen('ec2 describe-instances --output json --region eu-west-1|a=b c', AWS),
    gcloud: printWhen('compute instances list --format json --project shop --filter zone~^europe|', GCP),
    az: `[ "$7" = chatty ] && { echo Please log in; exit; }; ${printWhen('vm list --show-details --output json --subscription sub|', AZURE)}`,
  });
  const readAccounts = () => [
    saved('azure', 'gone'),
    saved('azure', 'chatty'),
    saved('azure', 'off', { enabled: false }),
    saved('azure', 'sub'),
    saved('gcp', 'shop', { region: 'europe', secretRef: 'missing' }),
    saved('aws', '1', { region: 'eu-west-1', secretRef: 'aws' }),
  ];
  // The text mixes a comment, Windows line ends, spaces, a blank line and a line without "=". The
  // aws script accepts only "a=b c", so the value must be split at the first "=" and trimmed.
  const resolveSecret = (key: string) =>
    key === 'aws' ? '# KEY=x\r\n KEY = a=b c \r\n\nnothing' : undefined;
  const cloud = new CloudInventory({ ...cloudFetchers({ readAccounts, resolveSecret }), now: () => 5 });
  createCloudRefresher(cloud, readAccounts, () => {})();
  // Every plain object inherits a member called toString, so a careless lookup by provider would
  // find a function here. The account must be reported as having an unknown provider.
  cloud.addAccount({ provider: 'toString' as never, accountId: 'x' });

  const { added, errors } = await cloud.sync();
  // One machine each from azure and gcp and two from aws. The account that is switched off yields
  // neither a machine nor an error.
  assert.equal(added, 4);
  assert.deepEqual(
    errors.map(({ account }) => account),
    ['azure:gone', 'azure:chatty', 'toString:x'],
  );
  assert.match(
    errors.map(({ error }) => error).join('\n'),
    /^az failed \(exit 2\): unknown.*JSON.*unknown cloud provider/s,
  );
  // The unknown state belongs to i-2, whose listing names none.
  assert.deepEqual(cloud.summary(), {
    total: 4,
    byProvider: { azure: 1, gcp: 1, aws: 2 },
    byState: { succeeded: 1, running: 2, unknown: 1 },
    lastSyncAt: 5,
  });
  // An empty state does not filter. Asking for the key "team" also finds web, whose tag has an
  // empty value, and "toString" must not match through inherited members.
  const filters = [
    { state: '' },
    { state: 'running', region: 'eu-west-1' },
    { tagKey: 'team' },
    { tagKey: 'team', tagValue: 'data' },
    { tagKey: 'toString' },
  ];
  assert.deepEqual(
    filters.map((filter) =>
      cloud
        .query(filter)
        .map(({ name }) => name)
        .join(),
    ),
    ['i-2,web,ad,db', 'web', 'web,db', 'db', ''],
  );
  // Removing an account takes its machines along: the two from aws go and two are left.
  assert.ok(cloud.removeAccount('aws', '1'));
  assert.equal(cloud.summary().total, 2);
});

test('the three listings become one kind of record', () => {
  // The gcp and azure lists are wrapped in an object here and bare in the test above; the parsers
  // take both forms.
  const resources = [
    ...parseAwsInstances(AWS, 'a'),
    ...parseGcpInstances({ items: GCP }, 'a'),
    ...parseAzureVms({ value: AZURE }, 'a'),
  ];
  assert.deepEqual(
    resources.map(({ raw, provider, ...resource }) => resource),
    [
      {
        id: 'aws:a:i-1',
        kind: 'instance',
        name: 'web',
        region: 'eu-west-1',
        state: 'running',
        machineType: 't3.micro',
        privateIp: '10.0.0.1',
        tags: { Name: 'web', team: '' },
      },
      { id: 'aws:a:i-2', kind: 'instance', name: 'i-2' },
      {
        id: 'gcp:a:7',
        kind: 'instance',
        name: 'db',
        region: 'europe-west1',
        state: 'running',
        machineType: 'e2-small',
        privateIp: '10.0.0.2',
        publicIp: '192.0.2.1',
        tags: { team: 'data' },
      },
      {
        id: 'azure:a:ad',
        kind: 'vm',
        name: 'ad',
        region: 'westeurope',
        state: 'succeeded',
        machineType: 'B1s',
      },
    ],
  );
  // The fields may also lie on the machine itself instead of under properties. The power state
  // then wins over the provisioning state and loses its "VM " prefix.
  const [stopped] = parseAzureVms([{ ...AZURE_STATE, powerState: 'VM deallocated' }]);
  assert.deepEqual([stopped?.machineType, stopped?.state], ['B1s', 'deallocated']);
  // An empty Name tag stays the name; the id steps in only when the tag is absent.
  assert.equal(
    parseAwsInstances({
      Reservations: [{ Instances: [{ InstanceId: 'i', Tags: [{ Key: 'Name', Value: '' }] }] }],
    })[0]?.name,
    '',
  );
});

test('only a change of the accounts empties the inventory, and a sync under way does not undo it', async () => {
  const accounts = [saved('gcp', 'shop')];
  const lines: string[] = [];
  const cloud = new CloudInventory({ fetchGcpInstances: async () => GCP });
  const refresh = createCloudRefresher(
    cloud,
    () => accounts,
    (line) => lines.push(line),
  );
  refresh();
  await cloud.sync();
  // The accounts are unchanged, so this call must neither empty the inventory nor log a line.
  refresh();
  assert.equal(cloud.summary().total, 1);
  // The sync is left running while the account is switched off, so its result arrives after the
  // refresh and must be dropped. The account is changed in place, so comparing references would
  // not notice it.
  const syncing = cloud.sync();
  accounts[0]!.enabled = false;
  refresh();
  await syncing;
  assert.equal(cloud.summary().total, 0);
  assert.deepEqual(lines, ['[cloud] 1 account(s) registered', '[cloud] 0 account(s) registered']);
});
