/*
 * Runs a real browser behind a local proxy that demands a login, and checks the text its page ends
 * up with. The proxy answers in place of the sites, so the `.test` names need not exist. Plain
 * http requests reach its request handler, while https ones arrive as CONNECT and are refused
 * whatever they carry.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { findTestBrowser } from '../../../test/support/desktop.ts';
import { startServer } from '../../../test/support/site.ts';
import { createTemporaryFolder } from '../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../test/support/wait-for.ts';
import { createViews } from './views.ts';

const REFUSAL = 'HTTP/1.1 407 Proxy Authentication Required';
/**
 * Proxy and site ask with the same words, so the realm cannot tell one from the other.
 */
const QUESTION = 'Basic realm="Office"';
const toHeader = (login: string) => `Basic ${Buffer.from(login).toString('base64')}`;

for (const { name, password, source, words } of [
  {
    name: 'a report finds its library',
    password: 'p@ss',
    source: { url: 'file:///report.html', text: '<body><script src="http://library.test/chart.js"></script>' },
    words: 'Chart',
  },
  {
    name: 'a wrong password is tried once, and the page says so',
    password: 'old',
    source: { url: 'https://shop.test/' },
    words: '407 Proxy Authentication Required',
  },
  {
    name: 'a site that refuses a login is not taken for the proxy',
    password: 'p@ss',
    source: { url: 'http://members.test/' },
    words: '401 Unauthorized',
  },
  {
    name: 'a large upload reaches its site',
    password: 'p@ss',
    source: {
      url: 'file:///upload.html',
      text: `<body><script src="http://library.test/chart.js"></script><script>
        const upload = { method: 'POST', mode: 'no-cors', body: new Uint8Array(80e6) };
        fetch('http://library.test/', upload).then(() => { document.body.textContent = 'Sent'; });</script>`,
    },
    words: 'Sent',
  },
]) {
  test(`behind a proxy that wants a password, ${name}`, async () => {
    using folder = createTemporaryFolder();
    const logins: string[] = [];
    using proxy = await startServer(({ headers, url }, response) => {
      // A missing or wrong login gets a 407. With the right one, members.test still answers 401,
      // and the rest, the upload included, gets the script.
      if (headers['proxy-authorization'] !== toHeader('me:p@ss'))
        response.writeHead(407, { 'proxy-authenticate': QUESTION }).end();
      else if (url?.includes('members.test')) response.writeHead(401, { 'www-authenticate': QUESTION }).end();
      else response.end('document.body.append("Chart")');
    });
    proxy.server.on('connect', ({ headers, url }, socket) => {
      const login = headers['proxy-authorization'];
      // The first CONNECT may come without a login and is no attempt yet, so only those that carry
      // one count.
      if (login && url?.startsWith('shop.test')) logins.push(login);
      // Joined, the last element leaves two line breaks after the last header, which end the head
      // of the answer.
      socket.end([REFUSAL, `Proxy-Authenticate: ${QUESTION}`, 'Connection: close', '\r\n'].join('\r\n'));
    });
    const address = new URL(`http://127.0.0.1:${proxy.port}`);
    // The address is copied here before the login is added to the same URL object below, so the
    // environment names the proxy without it.
    Object.assign(process.env, { http_proxy: address.href, https_proxy: address.href });
    const views = createViews({
      browserPaths: [findTestBrowser()],
      profileFolder: join(folder.path, 'profile'),
      downloadFolder: folder.path,
      proxies: [Object.assign(address, { username: 'me', password })],
    });
    try {
      const view = await views.open('private');
      await view.load(source);
      await waitFor(words, async () => (await view.evaluate('document.body?.innerText')) === words, 60_000);
      // With `old` the login must have been sent exactly once, though it was refused.
      assert.deepEqual(logins, password === 'old' ? [toHeader('me:old')] : []);
    } finally {
      await views.stop();
    }
  });
}
