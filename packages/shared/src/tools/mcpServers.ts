export type McpServerStatus = 'connecting' | 'connected' | 'error' | 'disabled';

/** One configured MCP server as the settings view shows it. */
export interface McpServerSummary {
  name: string;
  /** The server's switch in the configuration file. */
  enabled: boolean;
  status: McpServerStatus;
  /** Why the last start failed, with the end of what the server wrote to its standard error. */
  error?: string;
  /** Absent until the runtime has got to the server since it last read the file. */
  toolCount?: number;
}
