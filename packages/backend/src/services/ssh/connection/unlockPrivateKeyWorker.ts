import { createPrivateKey } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import ssh2 from 'ssh2';
import { plainPrivateKey } from './plainPrivateKey.ts';

const { key, passphrase }: { key: string; passphrase: string } = workerData;
const parsed = ssh2.utils.parseKey(key, passphrase);
if (parsed instanceof Error) throw parsed;
parentPort?.postMessage(
  parsed.type === 'ssh-ed25519'
    ? plainPrivateKey(createPrivateKey(parsed.getPrivatePEM()))
    : parsed.getPrivatePEM(),
);
