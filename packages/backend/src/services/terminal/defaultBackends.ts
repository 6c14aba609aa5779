import type { KnownTerminalConnectionType } from '@tovrel/shared/terminalConnections.ts';
import { NodePtyBackend } from '../NodePtyBackend.ts';
import { SerialBackend } from '../SerialBackend.ts';
import { SSHBackend } from '../SSHBackend.ts';
import { WinRMBackend } from '../WinRMBackend.ts';
import type { TerminalBackend } from './TerminalBackend.ts';

/** One backend a connection type. */
export function createDefaultBackends(): Record<KnownTerminalConnectionType, TerminalBackend> {
  return {
    local: new NodePtyBackend(),
    ssh: new SSHBackend(),
    winrm: new WinRMBackend(),
    serial: new SerialBackend(),
  };
}
