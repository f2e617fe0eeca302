import { type Route, route } from '../../base/http/route.ts';

const CONTRIBUTIONS = ['themes', 'settings-tabs', 'acp-adapters', 'mcp-servers'];

/** Windows add these lists to their own. This backend loads no extensions, so each is empty. */
export function extensionRoutes(): Route[] {
  return CONTRIBUTIONS.map((kind) => route('GET', `/api/extensions/${kind}`, {}, () => []));
}
