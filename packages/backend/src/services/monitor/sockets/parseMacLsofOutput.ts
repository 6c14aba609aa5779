/*
 * Turns lsof's field output into socket entries with a small state machine that reads one tagged
 * line at a time. The process tags fill owner, the file tags fill socket, and finish joins the two
 * when the next process or file begins.
 */
import { forEachSliced } from './forEachSliced.ts';
import { type MonitorSocketEntry, normalizeProtocol } from './MonitorSocketEntry.ts';
import { parseSocketEnds } from './socketAddress.ts';

export const DARWIN_SOCKET_COMMAND = 'lsof -nP -iTCP -iUDP -FpcLfnPT || true';

/** Reads lsof's field output: a tag and a value a line, the process before its sockets. */
export async function parseMacLsofOutput(text: string): Promise<MonitorSocketEntry[]> {
  const entries: MonitorSocketEntry[] = [];
  let owner: Pick<MonitorSocketEntry, 'pid' | 'processName' | 'user'> = {};
  let socket: Partial<MonitorSocketEntry> | undefined;
  const finish = () => {
    const { protocol, localAddress } = socket ?? {};
    if (protocol && localAddress) entries.push({ ...socket, ...owner, protocol, localAddress });
    socket = undefined;
  };

  await forEachSliced(text.split('\n'), (line) => {
    const value = line.slice(1);
    switch (line[0]) {
      case 'p':
        // The open socket must be stored before owner changes, or it would go to the next process.
        finish();
        owner = { pid: Number.parseInt(value, 10) };
        break;
      case 'c':
        owner.processName = value || undefined;
        break;
      case 'L':
        owner.user = value || undefined;
        break;
      case 'f':
        finish();
        socket = {};
        break;
      case 'P':
        if (socket) socket.protocol = normalizeProtocol(value);
        break;
      case 'n': {
        const [local, remote] = value.split('->');
        if (socket) Object.assign(socket, parseSocketEnds(local || value, remote));
        break;
      }
      case 'T':
        if (socket && value.startsWith('ST=')) socket.state = value.slice('ST='.length);
        break;
    }
  });
  // No tag follows the last socket, so it is stored here.
  finish();
  return entries;
}
