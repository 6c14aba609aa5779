import { join } from 'node:path';
import { McpRuntimeCore } from '../../mcp/McpRuntimeCore.ts';

/** The headless server's MCP runtime, configured by "mcp.json" in the data directory. */
export class NodeMcpToolService extends McpRuntimeCore {
  constructor(dataDirectory: string) {
    super({ getConfigPath: () => join(dataDirectory, 'mcp.json') });
  }
}
