/**
 * Works out from the application's address what a report is about: the module that a path belongs
 * to, and the conversation or team whose id it holds.
 */
export interface FeedbackDiagnosticsContext {
  conversationId?: string;
  providerId?: string;
  agentId?: string;
  teamId?: string;
  mcpServerId?: string;
}

/** The first prefix that fits decides. */
const ROUTE_MODULES = Object.entries({
  '/conversation': 'conversation-session',
  '/team': 'agent-team',
  '/scheduled': 'scheduled-task',
  '/assistants': 'assistant-preset',
  '/settings/agent': 'agent-detection',
  '/settings/model': 'model-auth',
  // Where those two addresses lead.
  '/settings/account': 'agent-detection',
  '/settings/commerce': 'model-auth',
  '/settings/skills': 'skills-plugin',
  '/settings/tools': 'mcp-tools',
  '/settings/appearance': 'display-desktop',
  '/settings/pet': 'display-desktop',
  '/settings/webui': 'webui-remote',
  '/settings/ext': 'channel',
  '/settings': 'system-settings',
});

export function getFeedbackModuleForRoute(path: string): string | undefined {
  // The slash added to both sides makes a prefix end with its segment: '/teams/' does not start
  // with '/team/', but '/team/7/' does.
  return ROUTE_MODULES.find(([prefix]) => `${path}/`.startsWith(`${prefix}/`))?.[1];
}

export function getCurrentRoute(): string | undefined {
  return location.hash.trim() || `${location.pathname}${location.search}`.trim() || undefined;
}

export function parseRouteContext(route = ''): FeedbackDiagnosticsContext | undefined {
  // The id ends at the next '/', '?' or '#', so '#/conversation/a%20b?x=1' yields 'a%20b'. Without
  // a match it stays empty, and the check below answers undefined.
  const [, kind, encoded = ''] = /^#?\/(conversation|team)\/([^/?#]+)/.exec(route) ?? [];
  try {
    const id = decodeURIComponent(encoded).trim();
    if (!id) return undefined;
    return kind === 'team' ? { teamId: id } : { conversationId: id };
  } catch {
    // An address that cannot be decoded names nothing.
    return undefined;
  }
}
