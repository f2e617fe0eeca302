/** The MCP server through which agents steer the in-app browser. */
export const BUILTIN_BROWSER_MCP_NAME = 'kestui-browser';

/** How the host tells the backend, and through it the MCP server, where its bridge is. Unset while there is none. */
export const BRIDGE_VARIABLES = { port: 'KESTUI_CDP_ACTIVE_PORT', token: 'KESTUI_CDP_BRIDGE_TOKEN' } as const;

/** Tells the MCP server for whom it works: pages that belong to another folder's chats are not for its agent. */
export const BRIDGE_WORKSPACE_VARIABLE = 'KESTUI_CDP_WORKSPACE';

export const BRIDGE_SOCKET_PATH = '/devtools/browser';

/** Without a workspace it is for whatever page is shown. */
export function getBridgeAddress(port: number | string, token: string, workspace?: string): string {
  const query = new URLSearchParams({ token, ...(workspace && { workspace }) });
  return `ws://127.0.0.1:${port}${BRIDGE_SOCKET_PATH}?${query}`;
}
