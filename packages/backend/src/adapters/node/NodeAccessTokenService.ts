/*
 * Places a FileAccessTokenStore in the data directory and passes each call on to it. It holds no
 * state of its own, so errors and refusals reach the caller just as the store gives them.
 */
import { join } from 'node:path';
import type { AccessTokenSummary, CreatedAccessToken } from '@tovrel/shared/gateway/accessTokens.ts';
import { FileAccessTokenStore } from '../../access-token/FileAccessTokenStore.ts';
import type { EditedFile } from '../../util/disk/EditedFile.ts';

/** The headless server's access tokens, kept as "access-tokens.json" in the data directory. */
export class NodeAccessTokenService {
  readonly #store: FileAccessTokenStore;

  constructor(dataDirectory: string) {
    this.#store = new FileAccessTokenStore(join(dataDirectory, 'access-tokens.json'));
  }

  /**
   * The store's own EditedFile, not a second one on the same path.
   */
  get file(): EditedFile {
    return this.#store.file;
  }

  getStorageFilePath(): string {
    return this.#store.getStorageFilePath();
  }

  listTokens(): Promise<AccessTokenSummary[]> {
    return this.#store.list();
  }

  createToken(name: string): Promise<CreatedAccessToken> {
    return this.#store.create(name);
  }

  deleteToken(id: string): Promise<boolean> {
    return this.#store.delete(id);
  }

  verifyToken(token: string): Promise<boolean> {
    return this.#store.verify(token);
  }

  /**
   * Undefined when no stored token matches; a file that cannot be read still rejects.
   */
  async nameForToken(token: string): Promise<string | undefined> {
    return (await this.#store.identify(token))?.name;
  }
}
