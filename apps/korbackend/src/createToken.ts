import { lchownSync, statSync } from 'node:fs';
import { NodeAccessTokenService } from '@tovrel/backend/adapters/node/NodeAccessTokenService.ts';
import { ensureDataDir } from '@tovrel/backend/runtimes/korbackend/environment.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const name = process.argv.slice(2).join(' ');
try {
  if (name.startsWith('-')) throw new Error(`There is no option "${name}".`);
  const dataDir = ensureDataDir();
  const tokens = new NodeAccessTokenService(dataDir);
  const { token } = await tokens.createToken(name);
  console.log(`The token of "${name}" for the server with its data in ${dataDir}, shown only now:\n${token}`);
  if (process.getuid?.() === 0) {
    // A server that runs as another user could not read root's file, and would let nobody in any more.
    const { uid, gid } = statSync(dataDir);
    lchownSync(tokens.getStorageFilePath(), uid, gid);
  }
} catch (error) {
  console.error(messageOf(error));
  console.error('Usage: npm run token -- NAME');
  process.exitCode = 1;
}
