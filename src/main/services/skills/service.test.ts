/*
 * Runs the market service against a test backend and a test registry, which are both started
 * before the tests. An install goes through manifest, download, staging and import, and its effect
 * is read back from the backend and the staging folder. These tests share the servers and the
 * installed skills, so order matters: the failing installs of three have to run before the test
 * that installs it. The last two tests call the checks on file lists and addresses directly.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { after, test } from 'node:test';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { startSkillRegistry } from '../../../../test/support/skill-registry.ts';
import { skillFile } from '../../../../test/support/skills.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { MARKET_SOURCES } from '../../../common/records/skill-market.ts';
import { validateMarketFiles } from './schemas.ts';
import { createMarketService, marketResult, readMarketSettings } from './service.ts';
import { isAllowedDownload } from './settings.ts';

const backend = await startTestBackend();
const staging = createTemporaryFolder();
// On POSIX systems tmpdir() reads this variable at each call, so the service stages its files here
// and leftovers can be seen.
process.env.TMPDIR = staging.path;
/**
 * Seven named skills and 18 fillers make 25, one more than a page holds, so the second page has a
 * single item.
 */
const registry = await startSkillRegistry({
  pdf: { 'SKILL.md': skillFile('PDF'), 'a/empty.txt': '' },
  shouting: { 'SKILL.md': skillFile('pdf') },
  bare: { 'SKILL.md': 'No front matter' },
  three: { 'SKILL.md': skillFile('three'), 'b.txt': 'b', 'c.txt': 'ccc' },
  unclosed: { 'SKILL.md': '---\nname: x\n' },
  nameless: { 'SKILL.md': '---\ndescription: x\n---\n' },
  climber: { 'SKILL.md': skillFile('../climber') },
  ...Object.fromEntries(Array.from({ length: 18 }, (_, index) => [`filler-${index}`, {}])),
});
after(async () => {
  registry[Symbol.dispose]();
  await backend.stop();
  staging.remove();
});

const listInstalled = () => backend.call<SkillInfo[]>('GET', '/api/skills');
const market = createMarketService({
  settings: readMarketSettings(registry.env),
  listInstalled,
  importSkill: (skill_path) => backend.call('POST', '/api/skills/import', { skill_path }),
});
/**
 * Goes through marketResult, so a failure comes back as a code to compare and not as an exception.
 */
const install = (slug: string, version = '1.0.0') => marketResult(market.install({ source: 'clawhub', slug, version }));

for (const source of MARKET_SOURCES) {
  test(`${source} is paged, searched and looked into`, async () => {
    const first = await market.list({ source, query: '' });
    const last = await market.list({ source, cursor: first.cursor });
    assert.deepEqual([first.items.length, last.items.length, last.cursor], [24, 1, undefined]);
    const { items } = await market.list({ source, query: 'pdf' });
    assert.partialDeepStrictEqual(items, [{ source, name: 'PDF', downloads: 12_345, verified: false }]);
    const detail = await market.detail({ source, slug: 'pdf', owner: 'me' });
    assert.partialDeepStrictEqual(detail, { owner: 'me', version: '1.0.0', content: skillFile('PDF') });
    // The last request is the one for the file. Its version comes from the manifest, as the call
    // gave none.
    assert.equal(registry.requests.at(-1)?.search, '?owner=me&path=SKILL.md&version=1.0.0');
  });
}

test('a skill is installed once, and one without front matter gets it', async () => {
  assert.deepEqual(await install('pdf'), { ok: true, data: ['PDF'] });
  // This skill calls itself pdf, which differs from the installed PDF only in case.
  assert.deepEqual(await install('shouting'), { ok: false, error: 'conflict' });
  assert.deepEqual(await install('bare'), { ok: true, data: ['bare'] });
  const { location = '' } = (await listInstalled()).find(({ name }) => name === 'bare') ?? {};
  // The block is made from the slug and the summary, and the published text follows it unchanged.
  assert.equal(readFileSync(location, 'utf8'), '---\nname: bare\ndescription: All about bare\n---\nNo front matter');
});

const redirectTo = (location: string) => (response: ServerResponse) => response.writeHead(302, { location }).end();

// A case's third handler answers for c.txt, which is listed as ccc. The text ccb has the right
// length, so only the hash can tell; nine bytes exceed the cap of four before the answer ever
// ends.
for (const { name, slug = 'three', version, third, error } of [
  { name: 'a flipped byte', third: (response: ServerResponse) => response.end('ccb'), error: 'invalid' },
  { name: 'a file without end', third: (response: ServerResponse) => response.write('c'.repeat(9)), error: 'invalid' },
  { name: 'a redirect to another host', third: redirectTo('https://elsewhere.test/c'), error: 'invalid' },
  { name: 'a circle of redirects', third: redirectTo('?path=c.txt'), error: 'network' },
  { name: 'a broken connection', third: (response: ServerResponse) => response.destroy(), error: 'network' },
  { name: 'another version than the one looked at', version: '0.9', error: 'invalid' },
  { name: 'front matter without end', slug: 'unclosed', error: 'invalid' },
  { name: 'front matter without a name', slug: 'nameless', error: 'invalid' },
  { name: 'a name that is a path', slug: 'climber', error: 'install' },
  { name: 'a slug that is a path', slug: '../pdf', error: 'invalid' },
]) {
  test(`${name} installs nothing and leaves nothing`, async () => {
    const before = await listInstalled();
    // Without a handler the optional call gives undefined, so the registry answers by itself. The
    // handlers return the response or a boolean, which marks the request as taken.
    registry.intercept = (url, response) => url.searchParams.get('path') === 'c.txt' && third?.(response) !== undefined;
    assert.deepEqual(await install(slug, version), { ok: false, error });
    // The skills must be the same as before, and the staging folder must be gone after a failure
    // too.
    assert.deepEqual([await listInstalled(), readdirSync(staging.path)], [before, []]);
  });
}

test('a second install is refused while the first goes on', async () => {
  registry.intercept = () => false;
  // The first call sets its flag before it first waits, so the second one finds it set however
  // fast the registry is.
  const results = await Promise.all([install('three'), install('bare')]);
  assert.partialDeepStrictEqual(results, [{ data: ['three'] }, { error: 'busy' }]);
});

test('a list of files is refused when it could write where it should not, or too much', () => {
  const file = (path: string, size = 1) => ({ path, size, sha256: 'a'.repeat(64) });
  const MIB = 1024 ** 2;
  // Four files of 8 MiB are just accepted. The lists below add one byte to a file, or a fifth file
  // of one byte, and are refused.
  const full = ['SKILL.md', 'a', 'b', 'c'].map((path) => file(path, 8 * MIB));
  assert.deepEqual(validateMarketFiles(full), full);
  const paths = ['../a', '/a', 'a//b', 'a/.', 'a\\b', 'C:a', 'a\tb', 'a ', 'x/Com1', 'nul.txt', 'skill.MD'];
  const lists = [[], [file('skill.md')], [file('SKILL.md', 8 * MIB + 1)], [...full, file('d')]];
  // Each bad path is paired with a valid SKILL.md, so the path alone can be the reason for the
  // refusal.
  for (const files of [...lists, ...paths.map((path) => [file('SKILL.md'), file(path)])]) {
    assert.throws(() => validateMarketFiles(files), Error, JSON.stringify(files));
  }
});

test('downloads go to the registries and their storage, over HTTPS alone', () => {
  // Subdomains pass for clawhub and the storage domain, but not for skillhub. The refused
  // addresses also cover plain HTTP, another port, a user name, and abc.test, which ends in c.test
  // without being under it.
  const settings = { bases: { skillhub: 'https://s.test', clawhub: 'https://c.test' }, storageDomain: 'store.test' };
  const allowed = ['https://s.test:443/a', 'https://cdn.c.test', 'https://a.store.test'];
  const refused = [
    'http://s.test',
    'https://cdn.s.test',
    'https://a.c.test:1',
    'https://me@c.test',
    'https://abc.test',
  ];
  const passed = [...allowed, ...refused, 'http://127.0.0.1'].filter((url) =>
    isAllowedDownload(new URL(url), settings),
  );
  assert.deepEqual(passed, allowed);
});
