/** The tools behind "kestui-browser". They steer the in-app browser through the host's bridge. */
import { BRIDGE_VARIABLES, BRIDGE_WORKSPACE_VARIABLE, getBridgeAddress } from '../../../common/browser-control.ts';
import { BROWSER_TOOLS_ENTRY, BROWSER_TOOLS_FLAGS } from './browser-tools-entry.ts';

// In this process, so that the token stands on no command line.
const { [BRIDGE_VARIABLES.port]: port = '', [BRIDGE_VARIABLES.token]: token = '' } = process.env;
const address = getBridgeAddress(port, token, process.env[BRIDGE_WORKSPACE_VARIABLE]);
process.env.CHROME_DEVTOOLS_MCP_NO_UPDATE_CHECKS = '1';
process.argv = [...process.argv.slice(0, 2), '--wsEndpoint', address, ...BROWSER_TOOLS_FLAGS];
await import(BROWSER_TOOLS_ENTRY);
