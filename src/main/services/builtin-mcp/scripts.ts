import { join } from 'node:path';
import { installation } from '../../base/platform/installation.ts';

/** The folder of the servers' entries. */
export function getBuiltinMcpBaseDir(): string {
  return join(installation.appPath, 'src/main/services/builtin-mcp');
}

export function getBuiltinMcpScriptPath(scriptName: string): string {
  return join(getBuiltinMcpBaseDir(), `${scriptName}.ts`);
}

/** By the Node.js that runs the host: the one on the search path may be missing, or too old for TypeScript. */
export function launchScript(scriptName: string): { command: string; args: string[] } {
  return { command: process.execPath, args: [getBuiltinMcpScriptPath(scriptName)] };
}
