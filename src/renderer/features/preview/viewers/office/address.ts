/*
 * Turns the address the backend gives for a preview into one this client can load.
 */
import { getBaseUrl } from '../../../../../common/backend-client/address.ts';
import { OFFICE_PREVIEW_PROXY_PATHS, type OfficeDocumentType } from '../../../../../common/records/office.ts';

const PROXIED = /^\/api\/(?:office-watch|ppt)-proxy\/(\d+)(\/.*)?$/;

/** The desktop talks to the preview's port itself; a browser goes through the proxy. */
export function resolveOfficePreviewUrl(address: string, docType: OfficeDocumentType, isDesktop: boolean): string {
  const proxyPath = OFFICE_PREVIEW_PROXY_PATHS[docType];
  const [, port, rest = '/'] = PROXIED.exec(address) ?? [];
  if (port) return isDesktop ? `http://127.0.0.1:${port}${rest}` : `${proxyPath}/${port}${rest === '/' ? '' : rest}`;
  if (address.startsWith('/')) return getBaseUrl() + address;
  return isDesktop ? address : `${proxyPath}/${new URL(address).port}`;
}
