import { text } from 'node:stream/consumers';
import { startServer } from './site.ts';
import { waitFor } from './wait-for.ts';

/** Each control is a row of this height, so that a test can point at it without seeing into the page. */
export const ROW_HEIGHT = 40;
export const FORM_ROWS = [
  'name',
  'submit',
  'link',
  'menu',
  'select',
  'file',
  'confirm',
  'download',
  'popup',
  'late popup',
  'guard',
] as const;

const STYLE = `<style>
  body { margin: 0; font: 16px system-ui }
  .rows > *, .rows form > * { display: block; box-sizing: border-box; width: 300px; height: ${ROW_HEIGHT}px; margin: 0 }
  .rows form { height: auto }
</style>`;

/** `note(text)` in a page adds to the site's notes. */
export const NOTE_SCRIPT = (origin: string) =>
  `<script>note = (text) => fetch('${origin}/note', { method: 'POST', mode: 'no-cors', body: text })</script>`;

/** Its last button tells only once that it is at work, or a second note would pass for that of the next page. */
const FORM = `<title>Sign in</title><div class="rows">
  <form method="post" action="/login" target="_blank">
    <input name="user" aria-label="User" oninput="note('typed ' + value)"><button>Sign in</button>
  </form>
  <a href="/other" target="_blank">Another page</a>
  <a href="/other" onclick="note('menu'); return false">A menu</a>
  <select onchange="note('chose ' + value)"><option>apple<option>pear<option>plum</select>
  <input type="file" onchange="files[0].text().then((content) => note('file ' + content))">
  <button onclick="note('confirmed ' + confirm('Really?'))">Ask</button>
  <a href="/report.txt">Download</a>
  <button onclick="document.querySelector('iframe').contentWindow.open('/other')">Pop up</button>
  <button onclick="const late = open(''); setTimeout(() => (late.location = '/other'), 100)">Pop up later</button>
  <button onclick="onbeforeunload ?? note('at work'); onbeforeunload = (event) => event.preventDefault()">Work</button>
</div><iframe></iframe><div style="height: 4000px; background: linear-gradient(white, blue)"></div>
<script>onscrollend = () => note('scrolled')</script>`;

export type WebSite = Awaited<ReturnType<typeof startWebSite>>;

/** A small site that forbids framing, has a sign-in, and writes down what happens in its pages. */
export async function startWebSite(extraPages: Record<string, string> = {}) {
  const notes: string[] = [];
  const server = await startServer(async (request, response) => {
    const { url = '', headers } = request;
    const body = await text(request);
    if (url === '/note') {
      notes.push(body);
      return response.end();
    }
    if (url === '/login') {
      const cookies = [`user=${new URLSearchParams(body).get('user')}; Max-Age=3600; HttpOnly`, 'visit=1'];
      return response.writeHead(303, { 'set-cookie': cookies, location: '/account' }).end();
    }
    if (url === '/report.txt')
      return response.writeHead(200, { 'content-disposition': 'attachment' }).end('The report');
    const pages: Record<string, string> = {
      '/': FORM,
      '/other': '<title>Other</title><h1>Another page</h1>',
      '/account': `<title>Account of ${/user=(\w+)/.exec(headers.cookie ?? '')?.[1] ?? 'nobody'}</title>`,
      ...extraPages,
    };
    const page = pages[url];
    if (page === undefined) return response.writeHead(404).end();
    notes.push(`served ${url} ${headers.cookie ?? ''}`.trim());
    const framing = url in extraPages ? {} : { 'x-frame-options': 'DENY' };
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store', ...framing });
    return response.end(`<!doctype html>${STYLE}${NOTE_SCRIPT(origin)}${page}`);
  });
  const origin = `http://127.0.0.1:${server.port}`;

  /** Waits for this note and takes it out. */
  async function takeNote(note: string): Promise<void> {
    await waitFor(`the note "${note}"`, () => notes.includes(note)).catch((cause: unknown) => {
      throw new Error(`No note "${note}" among: ${notes.join(' | ')}`, { cause });
    });
    notes.splice(notes.indexOf(note), 1);
  }
  return { ...server, origin, notes, takeNote };
}
