/*
 * Serves a set of in-memory skills over HTTP in the shapes of two registries, told apart by path.
 * Each request is recorded, then offered to `intercept`, and answered from the skills only if that
 * declines. The returned `env` points both registries' addresses at this server.
 */
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';

/** Serves both registries' formats on one port. Each skill is its files by path. */
export async function startSkillRegistry(skills: Record<string, Record<string, string>>) {
  const requests: URL[] = [];
  // The returned object is this very one and the server looks `intercept` up at each request, so a
  // test can replace it at any time.
  const control = {
    /** Answers in the registry's place when it returns true. */
    intercept: (_url: URL, _response: ServerResponse): boolean | Promise<boolean> => false,
  };
  const itemOf = (slug: string) => ({
    slug,
    displayName: slug.toUpperCase(),
    summary: `All about ${slug}`,
    topics: ['office', 'writing'],
    stats: { downloads: 12_345, stars: 7 },
    latestVersion: { version: '1.0.0' },
  });

  function answer({ pathname, searchParams: query }: URL): unknown {
    // Without a search word the empty string is used, which every slug contains, so all skills are
    // listed.
    const word = query.get('q') ?? query.get('keyword') ?? '';
    const items = Object.keys(skills)
      .filter((slug) => slug.includes(word))
      .map(itemOf);
    // Pages count from 1 and cursors from 0: `page=2` and `cursor=24` both start at item 24. A
    // missing cursor becomes 0.
    const start = query.has('page') ? (Number(query.get('page')) - 1) * 24 : Number(query.get('cursor'));
    const page = items.slice(start, start + 24);
    if (pathname === '/api/skills') return { code: 0, data: { skills: page, total: items.length } };
    if (pathname === '/api/v1/search') return { results: page };
    // With 30 skills the first page gives the cursor "24" and the second gives null.
    if (pathname === '/api/v1/skills') return { items: page, nextCursor: items[start + 24] ? `${start + 24}` : null };

    // "/api/v1/skills/notes/file" leaves "notes" as the slug and "file" as the part.
    const [slug = '', part] = pathname.split('/').slice(4);
    const contents = skills[slug] ?? {};
    const files = Object.entries(contents).map(([path, text]) => ({
      path,
      size: Buffer.byteLength(text),
      sha256: hash('sha256', text).toUpperCase(),
    }));
    if (part === 'file') return contents[query.get('path') ?? ''];
    if (part === 'files') return { files };
    return part === 'versions' ? { version: { files } } : { skill: itemOf(slug) };
  }

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://127.0.0.1');
    requests.push(url);
    if (await control.intercept(url, response)) return;
    const value = answer(url);
    // A file's text goes out as it is, since JSON would put it in quotes.
    response.end(typeof value === 'string' ? value : JSON.stringify(value));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const origin = `http://127.0.0.1:${typeof address === 'object' && address?.port}`;

  return Object.assign(control, {
    requests,
    env: { ORVEL_SKILLHUB_URL: origin, ORVEL_CLAWHUB_URL: origin },
    [Symbol.dispose]: () => server.close().closeAllConnections(),
  });
}
