/*
 * Serves SVG logos from two places: a folder beside this module and an installed icon package.
 * Each route gives `sendLogo` the requested name and a function that turns a name into an address.
 */
import { readFile } from 'node:fs/promises';
import { hasErrorCode } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { RawAnswer, type Route, route } from '../../base/http/route.ts';

export function assetRoutes(): Route[] {
  return [
    route('GET', '/api/assets/logos/brand/:file', {}, ({ params }) =>
      sendLogo(params.file, (file) => new URL(`./brand/${file}`, import.meta.url).href),
    ),
    route('GET', '/api/assets/logos/agents/:file', {}, ({ params }) =>
      sendLogo(params.file, (file) => import.meta.resolve(`@lobehub/icons-static-svg/icons/${file}`)),
    ),
  ];
}

async function sendLogo(file: string, addressOf: (file: string) => string): Promise<RawAnswer> {
  const missing = new ApiError('NOT_FOUND', 'There is no such logo');
  // Checked before the address is built: `my-logo.svg` passes, while `../x.svg` and `Logo.svg` end
  // as not found.
  if (!/^[a-z\d-]+\.svg$/.test(file)) throw missing;
  // A file that does not exist becomes a 404; other read errors pass on unchanged.
  const image = await readFile(new URL(addressOf(file))).catch((error: unknown) => {
    throw hasErrorCode(error, 'ENOENT') ? missing : error;
  });
  return new RawAnswer((response) => {
    // 86400 seconds let a browser reuse the logo for a day; `private` keeps it out of shared
    // caches.
    response.writeHead(200, { 'content-type': 'image/svg+xml', 'cache-control': 'private, max-age=86400' });
    response.end(image);
  });
}
