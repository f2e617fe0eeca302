import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../test/support/english.ts';
import type { SkillImportRecord } from '../../../common/records/skill.ts';
import type { MarketCallResult, MarketListPage } from '../../../common/records/skill-market.ts';
import { buildSkillImportResultMessage, formatImportBytes } from '../../state/skills/import-messages.ts';
import CONNECTORS from './connectors/catalog.json' with { type: 'json' };
import { buildConnectorMcpServer, matchesConnector } from './connectors/connector.ts';
import { findInitialSkillFile, findLinkedFile, joinSkillFilePath, skillDirectoryOf } from './detail/file-tree.ts';
import { describeFailedImport, groupSkillImportHistory } from './hub/import-history.ts';
import { createMarketList } from './market/market-list.ts';

test('the outcome of an import names what failed, where and by how much', () => {
  // 9_437_184 is 9 * 1024 * 1024 and 8_388_608 is 8 * 1024 * 1024, so the message must say 9.0 MB
  // and 8.0 MB.
  const large = {
    code: 'SKILL_IMPORT_FILE_TOO_LARGE',
    error_path: 'a.bin',
    actual_bytes: 9_437_184,
    limit_bytes: 8_388_608,
  };
  const failed = [
    { source_name: 'b', ...large },
    { source_name: 'c', code: 'UNKNOWN', line: 3 },
  ];
  const { type, message } = buildSkillImportResultMessage({ skill_name: 'a', failed }, t);
  assert.equal(type, 'warning');
  assert.match(
    message,
    /b: A file .* \(a.bin is 9.0 MB; limit is 8.0 MB\); c: Error importing skill \(Line 3, column -\)/,
  );
  // With no skill_name nothing was imported, so the warning about a part becomes an error about
  // the whole.
  assert.equal(buildSkillImportResultMessage({ failed }, t).type, 'error');
  // One byte short of a megabyte still counts in KB and rounds up to 1024, and a size that is no
  // number gives no text.
  assert.deepEqual([1023, 1024, 1_048_575, Number.NaN].map(formatImportBytes), [
    '1023 B',
    '1.0 KB',
    '1024 KB',
    undefined,
  ]);
});

test('the history shows the newest import first, and makes up no sizes', () => {
  const record = (operation_id: string, status: SkillImportRecord['status'], created_at: number) => ({
    id: '',
    source_label: '',
    source_name: 'a',
    operation_id,
    status,
    created_at,
  });
  // Both records of x form one group, Partial because one was imported and one failed. Its newest
  // time, 3, puts it before y with 2.
  const groups = groupSkillImportHistory([
    record('x', 'imported', 1),
    record('y', 'overwritten', 2),
    record('x', 'failed', 3),
  ]);
  assert.deepEqual(
    groups.map(({ status }) => status),
    ['Partial', 'Overwritten'],
  );
  // The code speaks of a size but the record carries no byte counts, so the details may name the
  // source alone.
  const note = describeFailedImport(
    { ...record('x', 'failed', 1), error_code: 'SKILL_IMPORT_TOTAL_TOO_LARGE', line: 1 },
    t,
  );
  assert.deepEqual([note.description, note.details], ['This skill package could not be imported.', ['Source: a']]);
});

test('without a SKILL.md the first file opens, also below a folder of Windows', () => {
  const file = { name: 'a.md', relativePath: 'z/a.md', type: 'file' } as const;
  // The tree uses forward slashes while the skill's own path uses backslashes, and the joined path
  // must follow the latter.
  const path = findInitialSkillFile([{ name: 'z', relativePath: 'z', type: 'directory', children: [file] }]) ?? '';
  assert.equal(joinSkillFilePath(skillDirectoryOf('C:\\s\\Skill.md'), path), 'C:\\s\\z\\a.md');
});

test('the market drops a late answer, and shows no skill twice', async () => {
  const answers: ((result: MarketCallResult<MarketListPage>) => void)[] = [];
  const { store, load, choose } = createMarketList(() => new Promise((resolve) => answers.push(resolve)));
  const item = {
    source: 'skillhub' as const,
    slug: 's',
    name: '',
    summary: '',
    downloads: 0,
    stars: 0,
    tags: [],
    verified: false,
  };
  // Answers the request with that index, counted from 0 in the order of the calls. The owner is
  // part of a skill's key, so the same slug under two owners makes two skills.
  const answer = (index: number, ...owners: string[]) =>
    answers[index]?.({ ok: true, data: { items: owners.map((owner) => ({ ...item, owner })) } });
  // Both requests are out before either is answered, since load calls the list before its first
  // await. The second is the latest, so the answer to the first must change nothing, though it
  // comes last.
  const [late, current] = [load(), choose({ source: 'skillhub' })];
  answer(1, 'a');
  await current;
  answer(0, 'late');
  await late;
  // A cursor appends to what is shown, so the second 'a' meets the first and is dropped, while 'b'
  // joins.
  const more = load('2');
  answer(2, 'a', 'b');
  await more;
  assert.deepEqual(
    store.get().items.map(({ owner }) => owner),
    ['a', 'b'],
  );
});

test('every connector is known again by its own server alone, and takes no key with a line break', () => {
  for (const connector of CONNECTORS) {
    const server = buildConnectorMcpServer(connector, ' the-key ');
    // Filtering the whole catalog, not just trying the one connector, shows that no two of them
    // claim the same server.
    assert.deepEqual(
      CONNECTORS.filter((other) => matchesConnector(server, other)),
      [connector],
    );
    const hasKey = connector.auth.type === 'api-key';
    // The pattern leaves no room for a space on either side of the key, so it also proves that the
    // key was trimmed.
    assert.equal(/(=|"Bearer )the-key"/.test(server.original_json), hasKey, connector.id);
    if (hasKey) assert.throws(() => buildConnectorMcpServer(connector, 'key\n'), /Invalid credential/);
  }
});

test('a link in a skill leads to the file of the skill that it names, and to nothing else', () => {
  const file = (relativePath: string) => ({ name: '', relativePath, type: 'file' as const });
  const docs = { name: 'docs', relativePath: 'docs', type: 'directory' as const };
  // The names hold a space and a '#', which in an address may be escaped or be taken for the start
  // of a fragment.
  const tree = [{ ...docs, children: [file('docs/a b.md')] }, file('SKILL.md'), file('LICENSE'), file('Ticket #12')];
  // A link is read relative to the file it stands in, or as an absolute path inside the skill's
  // directory. A fragment is cut off unless the name with its '#' is itself a file, as with
  // 'Ticket #12'. Another directory, a web address and a bare fragment lead nowhere.
  for (const [path, address, expected] of [
    ['SKILL.md', 'docs/a%20b.md#part', 'docs/a b.md'],
    ['docs/a b.md', '../SKILL.md', 'SKILL.md'],
    ['docs/a b.md', '../LICENSE#part', 'LICENSE'],
    ['SKILL.md', '/home/me/skill/LICENSE#part', 'LICENSE'],
    ['SKILL.md', 'Ticket%20#12', 'Ticket #12'],
    ['docs/a b.md', '/home/me/skill/SKILL.md', 'SKILL.md'],
    ['SKILL.md', '/home/me/other/SKILL.md', undefined],
    ['SKILL.md', 'https://example.test/SKILL.md', undefined],
    ['SKILL.md', '#part', undefined],
  ] as const) {
    assert.equal(findLinkedFile(tree, { directory: '/home/me/skill', path, address }), expected, address);
  }
});
