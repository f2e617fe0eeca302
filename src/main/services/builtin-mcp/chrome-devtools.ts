import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../common/records/mcp.ts';
import { hasErrorCode } from '../../../common/values.ts';

export const BUILTIN_CHROME_DEVTOOLS_NAME = 'chrome-devtools';
export const CHROME_DEVTOOLS_LAUNCH = { command: 'npx', args: ['-y', 'chrome-devtools-mcp@latest'] };

/** Gives a stored record its built-in mark and its launch text back. */
export async function repairChromeDevtools(server: McpServer): Promise<void> {
  if (server.builtin === true && !['', '{}'].includes(server.original_json?.trim() ?? '')) return;
  const data = { builtin: true, original_json: buildOriginalJsonFromTransport(server) };
  await ipcBridge.mcpService.updateServer.invoke({ id: server.id, data });
}

/** Without npx the backend is asked to test the server, so that the windows show why it cannot work. */
export async function ensureBuiltinChromeDevtoolsAvailability(): Promise<void> {
  if (await isCommandAvailable(CHROME_DEVTOOLS_LAUNCH.command)) return;
  try {
    const server = (await ipcBridge.mcpService.listServers.invoke()).find(
      ({ name }) => name === BUILTIN_CHROME_DEVTOOLS_NAME,
    );
    const usesNpx = server?.transport.type === 'stdio' && server.transport.command === CHROME_DEVTOOLS_LAUNCH.command;
    if (usesNpx) await ipcBridge.mcpService.testMcpConnection.invoke(server);
  } catch (error) {
    console.warn('[Migration] chrome-devtools MCP preflight failed', error);
  }
}

function buildOriginalJsonFromTransport({ name, description, transport }: McpServer): string {
  const { type, ...fields } = transport;
  const launch = { description: description || undefined, ...(type === 'stdio' ? fields : transport) };
  return JSON.stringify({ mcpServers: { [name]: launch } }, null, 2);
}

async function isCommandAvailable(command: string): Promise<boolean> {
  // On Windows npx is a batch file, which cannot be started without a shell; the test would fetch and run the server.
  if (process.platform === 'win32') return true;
  const child = spawn(command, ['--version'], { stdio: 'ignore' });
  try {
    await once(child, 'spawn');
    // Only that it starts matters, and its answer would cost every start a third of a second.
    child.kill('SIGKILL');
    return true;
  } catch (error) {
    return !hasErrorCode(error, 'ENOENT');
  }
}
