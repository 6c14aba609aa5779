/*
 * Builds an MCP server whose tools answer a client with text, an image, an error, details of the
 * server's process, or nothing at all. An importer connects the server to a transport of its own;
 * run directly, the file uses standard input and output.
 */
import { appendFileSync } from 'node:fs';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';

/** A real MCP server for tests; run as a program it speaks over standard input and output. */
export function createTestServer(headers?: Record<string, unknown>): McpServer {
  const server = new McpServer({ name: 'test', version: '1.0.0' });
  const toText = (value: unknown) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }] });
  server.registerTool(
    'echo',
    { description: 'Says it again.', inputSchema: { text: z.string(), times: z.number().optional() } },
    ({ text, times = 1 }) => ({
      content: [{ type: 'text', text: text.repeat(times) }],
    }),
  );
  // Without headers from the caller, JSON.stringify leaves the key out.
  server.registerTool('process', {}, () => toText({ pid: process.pid, env: process.env, headers }));
  // The size counts bytes before base64: 3 zero bytes become the four characters AAAA.
  server.registerTool('image', { inputSchema: { bytes: z.number().optional() } }, ({ bytes = 1 }) => ({
    content: [{ type: 'image', data: Buffer.alloc(bytes).toString('base64'), mimeType: 'image/png' }],
  }));
  server.registerTool('fail', {}, () => ({ content: [{ type: 'text', text: 'It broke.' }], isError: true }));
  server.registerTool('wait', {}, () => new Promise(() => {}));
  return server;
}

if (import.meta.main) {
  // Appended, so that each start adds a line, and written before any client can get an answer.
  if (process.env.PID_FILE) appendFileSync(process.env.PID_FILE, `${process.pid}\n`);
  await createTestServer().connect(new StdioServerTransport());
}
