import { isRecord } from '../../../common/values.ts';
import type { EmbeddedView } from '../../../runtime/index.ts';

/** What a client is told about the one page, and what it may ask of it. */

export const SESSION_ID = 'in-app-browser-session';

export const NOT_ATTACHED =
  'The in-app browser is not currently attached. Open the browser panel in Orvel Rure so a page is available to control.';

/** A page's own attachment can list and enter all other tabs, and trace the whole browser. */
const BROWSER_WIDE = /^(Target|Browser|Tracing|SystemInfo|Extensions|PWA)\./;
const FILE_COMMANDS = ['DOM.setFileInputFiles', 'Page.setDownloadBehavior'];
const LOADING_COMMANDS = ['Page.navigate', 'Network.loadNetworkResource', 'Fetch.continueRequest'];

export function describeTarget(view: Pick<EmbeddedView, 'targetId' | 'title' | 'url'> | undefined) {
  const { targetId = 'no-page', title = '', url = 'about:blank' } = view ?? {};
  return {
    targetId,
    type: 'page',
    title,
    url,
    attached: true,
    canAccessOpener: false,
    browserContextId: 'default',
  };
}

export function describeVersion(product: string) {
  return { protocolVersion: '1.3', product, revision: '', userAgent: product, jsVersion: '' };
}

export function isWebAddress(address: unknown): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  return /^(https?:|data:|blob:https?:|about:blank($|[?#]))/.test(url?.href ?? '');
}

/** Why a command must not reach the view. */
export function findObjection(method: string, params: Record<string, unknown>): string | undefined {
  if (BROWSER_WIDE.test(method))
    return `${method} is not available: only the page of the in-app browser can be controlled.`;
  const dropsFiles = method === 'Input.dispatchDragEvent' && isRecord(params.data) && params.data.files !== undefined;
  if (dropsFiles || FILE_COMMANDS.includes(method)) {
    return 'Local files are out of reach through the in-app browser. Ask the user to choose the file.';
  }
  if (LOADING_COMMANDS.includes(method) && params.url !== undefined && !isWebAddress(params.url)) {
    return 'Only web addresses can be opened in the in-app browser, no local files.';
  }
  return undefined;
}
