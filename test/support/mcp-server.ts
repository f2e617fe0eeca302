// A real MCP server on standard input and output: "word" answers the variable WORD, "fail" fails, "quit" ends it.
// "learn" adds the tool "sing", and "draw" gives a picture.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { PICTURE } from './scripted-agent/samples.ts';

export const MCP_SERVER_PATH = import.meta.filename;

if (import.meta.main) {
  const server = new McpServer({ name: 'words', version: '1' });
  server.registerTool('word', {}, () => ({ content: [{ type: 'text', text: process.env.WORD ?? '' }] }));
  server.registerTool('fail', {}, () => {
    throw new Error('No luck');
  });
  server.registerTool('learn', {}, () => {
    server.registerTool('sing', {}, () => ({ content: [{ type: 'text', text: 'La' }] }));
    return { content: [{ type: 'text', text: 'Learned' }] };
  });
  server.registerTool('quit', {}, () => process.exit(1));
  server.registerTool('draw', {}, () => ({ content: [{ type: 'image', data: PICTURE, mimeType: 'image/png' }] }));
  await server.connect(new StdioServerTransport());
}
