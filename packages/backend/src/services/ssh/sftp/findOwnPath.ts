import type { SFTPWrapper } from 'ssh2';
import { sftpLstat, sftpRealpath } from './sftpRequests.ts';

/**
 * The path at which something can be replaced without taking the place of a link to it. Undefined behind a link that the
 * server does not follow: some only tidy a path when they are asked for the real one.
 */
export async function findOwnPath(sftp: SFTPWrapper, path: string): Promise<string | undefined> {
  const isLink = (at: string) =>
    sftpLstat(sftp, at).then(
      (entry) => entry.isSymbolicLink(),
      () => false,
    );
  if (!(await isLink(path))) return path;
  const realPath = await sftpRealpath(sftp, path).catch(() => path);
  return (await isLink(realPath)) ? undefined : realPath;
}
