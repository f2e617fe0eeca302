import type { DeepLinkPayload } from '../../../common/records/application.ts';
import { isRecord, parseJson } from '../../../common/values.ts';

export const URL_SCHEME = 'orvel-rure';

export function findDeepLink(args: readonly string[]): string | undefined {
  return args.find((argument) => argument.startsWith(`${URL_SCHEME}://`));
}

export function parseDeepLinkUrl(text: string): DeepLinkPayload | undefined {
  const url = URL.parse(text);
  if (url?.protocol !== `${URL_SCHEME}:`) return undefined;
  const path = url.pathname.replace(/^\/+/, '');
  const { data, ...query } = Object.fromEntries(url.searchParams);
  return { action: path ? `${url.hostname}/${path}` : url.hostname, params: { ...query, ...decodeData(data) } };
}

function decodeData(data = ''): Record<string, unknown> {
  // A "+" of Base64 that the link's maker did not escape has been read as a blank.
  const fields = parseJson(Buffer.from(data.replaceAll(' ', '+'), 'base64').toString('utf8'));
  if (!isRecord(fields)) return {};
  const { data: _nested, ...rest } = fields;
  return rest;
}
