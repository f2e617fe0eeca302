import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import type { OfficeDocumentType } from '../../../../common/records/office.ts';
import { ApiError } from '../../../base/errors.ts';

/** The libraries' builds for browsers, in the order of loading. A workbook is converted before it is sent. */
const LIBRARIES: Record<OfficeDocumentType, () => URL[]> = {
  word: () => [
    new URL(import.meta.resolve('jszip/dist/jszip.min.js')),
    new URL('docx-preview.min.js', import.meta.resolve('docx-preview')),
  ],
  ppt: () => [new URL(import.meta.resolve('@aiden0z/pptx-renderer/browser'))],
  excel: () => [],
};

/** All in one answer: behind the proxy the page has no origin, and its requests would come without a login. */
export async function loadPage(type: OfficeDocumentType) {
  const [style, script, libraries] = await Promise.all([
    readOwn('page.css'),
    readOwn('viewer.js'),
    readLibraries(type),
  ]);

  function send(response: ServerResponse): void {
    const nonce = randomBytes(16).toString('base64');
    response.writeHead(200, {
      'content-type': 'text/html; charset=utf-8',
      'referrer-policy': 'no-referrer',
      // Nothing in a document runs, and nothing in it is fetched from elsewhere.
      'content-security-policy': `default-src 'none'; script-src 'nonce-${nonce}'; style-src 'unsafe-inline'; img-src data: blob:; font-src data: blob:; media-src blob:; connect-src 'self' blob: data:; base-uri 'none'; form-action 'none'`,
    });
    response.end(`<!doctype html>
<meta name="viewport" content="width=device-width">
<style>${style}</style>
<body data-type="${type}"><main></main>
<script type="application/json" id="libraries">${libraries}</script>
<script type="module" nonce="${nonce}">${script}</script>`);
  }
  return { send };
}

function readOwn(name: string): Promise<string> {
  return readFile(new URL(name, import.meta.url), 'utf8');
}

/** Their sources, as JSON that can stand in a script element. */
async function readLibraries(type: OfficeDocumentType): Promise<string> {
  try {
    const sources = await Promise.all(LIBRARIES[type]().map((file) => readFile(file, 'utf8')));
    return JSON.stringify(sources).replaceAll('<', '\\u003c');
  } catch (cause) {
    throw new ApiError('QUIREVO_NOT_FOUND', 'The libraries that draw office documents are not installed', { cause });
  }
}
