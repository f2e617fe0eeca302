/** The MCP server "kestui-browser". An agent starts it; it steers the in-app browser through the host's bridge. */
import { BRIDGE_VARIABLES, BUILTIN_BROWSER_MCP_NAME, getBridgeAddress } from '../../../common/browser-control.ts';

const SWITCHED_OFF =
  'Agent control of the in-app browser is switched off. Tell the user: in Orvel Rure, open Settings > System, turn on ' +
  '"Let the agent use the in-app browser" and restart the application.';

const SERVER_ENTRY = import.meta.resolve('chrome-devtools-mcp/out/Default/gen/src/bin/chrome-devtools-mcp.js');
const SERVER_FLAGS = [
  '--no-usage-statistics',
  '--no-performance-crux',
  '--no-page-id-routing',
  // Its traces are of the whole browser, which the bridge refuses.
  '--no-category-performance',
];

const port = process.env[BRIDGE_VARIABLES.port];
const token = process.env[BRIDGE_VARIABLES.token];
await (port && token ? serveTools(getBridgeAddress(port, token)) : serveNotice());

/** In this process, so that the token stands on no command line. */
async function serveTools(address: string): Promise<void> {
  process.env.CHROME_DEVTOOLS_MCP_NO_UPDATE_CHECKS = '1';
  process.argv = [...process.argv.slice(0, 2), '--wsEndpoint', address, ...SERVER_FLAGS];
  await import(SERVER_ENTRY);
}

/** A server that merely failed would leave the agent with nothing to tell the user. */
async function serveNotice(): Promise<void> {
  const { McpServer } = await import('@modelcontextprotocol/sdk/server/mcp.js');
  const { StdioServerTransport } = await import('@modelcontextprotocol/sdk/server/stdio.js');
  const server = new McpServer({ name: BUILTIN_BROWSER_MCP_NAME, version: '1' }, { instructions: SWITCHED_OFF });
  server.registerTool('browser_status', { description: SWITCHED_OFF, annotations: { readOnlyHint: true } }, () => ({
    content: [{ type: 'text', text: SWITCHED_OFF }],
  }));
  await server.connect(new StdioServerTransport());
}
