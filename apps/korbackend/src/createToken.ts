import { NodeAccessTokenService } from '@tovrel/backend/adapters/node/NodeAccessTokenService.ts';
import { ensureDataDir } from '@tovrel/backend/runtimes/korbackend/environment.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';

const name = process.argv.slice(2).join(' ');
try {
  const { token } = await new NodeAccessTokenService(ensureDataDir()).createToken(name);
  console.log(`The token of "${name}", shown only now:\n${token}`);
} catch (error) {
  console.error(messageOf(error));
  console.error('Usage: npm run token -- NAME');
  process.exitCode = 1;
}
