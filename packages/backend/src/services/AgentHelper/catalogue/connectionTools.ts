import type { ToolEntry } from './ToolEntry.ts';

export const connectionTools = [
  {
    name: 'manage_ssh_connection',
    runs: 'alone',
    description: [
      'Create, update, delete or list the saved SSH connections: the same list that the Connections panel manages. This is how you provision a server before connecting to it.',
      '"create" adds a connection from a `connection` object that needs at least name, host and username; port defaults to 22 and `authMethod` to "password". Names must be unique. Set `algorithmsPreset` to "cisco" for IOS and IOS-XE network gear and to "legacy" for other old devices; leave it out for normal Linux and Windows servers. `termType` "vt100" suits some network equipment.',
      '"update" edits an existing connection by `id` and applies only the `connection` fields you pass; "delete" removes a connection by `id`; "list" returns every saved connection with its id, name, host, user and preset.',
      'After a create or update, open a tab for the connection with `open_terminal_tab` by its Name. Changes persist in the backend settings, and the Connections panel refreshes at once.',
      'The guardrails still apply: this tool only manages saved connection metadata and never sends credentials over the network. The connection itself happens through `open_terminal_tab` and `exec_command`, and the latter enforces the command policy.',
    ].join('\n'),
    shortDescription: 'Manage SSH connections',
  },
  {
    name: 'manage_winrm_connection',
    runs: 'alone',
    description: [
      'Create, update, delete or list the saved WinRM connections (Windows Remote Management, WS-Management on ports 5985 and 5986): the Windows counterpart of `manage_ssh_connection`, to provision a Windows server before connecting to it.',
      '"create" adds a connection from a `connection` object that needs name, host, username and password; port defaults to 5985. The first version implements Basic authentication over HTTP on 5985 and HTTPS on 5986. Set `transport` to "https" with `rejectUnauthorized` false for 5986 with self-signed certificates, and set `domain` for a DOMAIN\\user login.',
      '"update", "delete" and "list" work exactly as for `manage_ssh_connection`, on WinRM entries.',
      'After a create, open a tab with `open_terminal_tab` by the Name and run PowerShell or cmd commands with `exec_command`. WinRM tabs work in command/response mode, without interactive full-screen programs (vim, top, Ctrl+C). The fleet tools `run_fleet_command` and `collect_facts` work on WinRM tabs too, and the guardrails still apply.',
    ].join('\n'),
    shortDescription: 'Manage WinRM connections',
  },
  {
    name: 'manage_serial_connection',
    runs: 'alone',
    description: [
      'Create, update, delete or list the saved serial console connections (device paths such as /dev/ttyUSB0 or COM3). Unlike WinRM, a serial connection is a live byte stream: open a tab and interact with `write_stdin` and `read_terminal_tab`.',
      '"create" needs name, path and baud rate (9600 by default); data bits, parity, stop bits, flow control, `groupId` and `notes` are optional. Serial support needs the optional serial-port component to be installed; a clear error says so otherwise. After a create, open a tab with `open_terminal_tab` by the Name.',
      '"update", "delete" and "list" work like those of the other connection tools. Use the tool for Cisco console ports, out-of-band management and any device reachable over a serial line.',
    ].join('\n'),
    shortDescription: 'Manage serial connections',
  },
] as const satisfies readonly ToolEntry[];
