import type { KnownTerminalConnectionType } from '@tovrel/shared/terminals/terminalConnections.ts';
import { SerialBackend } from '../services/serial/SerialBackend.ts';
import type { KnownHosts } from '../services/ssh/connection/KnownHosts.ts';
import { SSHBackend } from '../services/ssh/SSHBackend.ts';
import { NodePtyBackend } from '../services/terminal/local/NodePtyBackend.ts';
import type { TerminalBackend } from '../services/terminal/TerminalBackend.ts';
import { WinRMBackend } from '../services/winrm/WinRMBackend.ts';

/** One backend a connection type. */
export function createDefaultBackends(
  knownHosts?: KnownHosts,
): Record<KnownTerminalConnectionType, TerminalBackend> {
  return {
    local: new NodePtyBackend(),
    ssh: new SSHBackend({ knownHosts }),
    winrm: new WinRMBackend(),
    serial: new SerialBackend(),
  };
}
