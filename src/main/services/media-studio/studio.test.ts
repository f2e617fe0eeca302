import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createPng, MEDIA_KEY, startMediaService } from '../../../../test/support/media-service.ts';
import { startServer } from '../../../../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { MediaKind, MediaRequest } from '../../../common/records/media.ts';
import { switchLanguage } from '../../base/language/translator.ts';
import { isRunning } from './courier-link.ts';
import { createMediaStudio } from './studio.ts';

async function setUp(t: TestContext, kind: MediaKind = 'image') {
  const { path: folder, remove } = createTemporaryFolder();
  const service = await startMediaService();
  const studio = await createMediaStudio(folder);
  t.after(() => studio.dispose().then(service.stop).then(remove));
  const profile = await studio.saveProfile(service.profile(kind));
  const start = (request?: Partial<MediaRequest>) =>
    studio.generate({ profileId: profile.id, prompt: 'A cat', ...request });
  const ending = ({ id }: { id: string }) => studio.whenEnded(id).then(() => studio.findJob(id));
  return { folder, service, studio, profile, start, ending };
}

/** The result is there a moment before the answer that names it, which the next start goes by. */
const waitForFetched = (folder: string) =>
  waitFor('the fetched result', () =>
    globSync(`${folder}/results/*/answer-1.json`).some((path) => 'file' in JSON.parse(readFileSync(path, 'utf8'))),
  );

/** Orders a picture in a process of its own, which tells when SIGTERM has closed its studio. */
function startHost(folder: string, profileId: string) {
  const order = `const { createMediaStudio } = await import(${JSON.stringify(import.meta.resolve('./studio.ts'))});
    const studio = await createMediaStudio(${JSON.stringify(folder)});
    // The backend and others end after the studio.
    process.once('SIGTERM', () => studio.dispose().then(() => console.log('closed')));
    setInterval(() => {}, 1_000);
    await studio.generate({ profileId: ${JSON.stringify(profileId)}, prompt: 'A cat' });`;
  return spawn(process.execPath, ['--input-type=module', '--eval', order], { stdio: ['ignore', 'pipe', 'inherit'] });
}

const reply =
  (body: unknown, status = 200) =>
  (response: ServerResponse) =>
    response.writeHead(status).end(JSON.stringify(body));

test('a key is stored encrypted, is not listed, and goes to no other server', async (t) => {
  const { folder, service, studio, profile } = await setUp(t);
  for (const path of globSync(`${folder}/*`)) {
    assert.ok(!readFileSync(path, 'utf8').includes(MEDIA_KEY));
    assert.equal(statSync(path).mode & 0o077, 0);
  }
  await studio.saveProfile({ ...profile, name: 'Renamed', apiKey: '' });
  const reopened = await createMediaStudio(folder);
  assert.deepEqual(await reopened.listProfiles(), [{ ...profile, name: 'Renamed', hasKey: true }]);
  assert.deepEqual(await reopened.discover({ id: profile.id, baseUrl: service.baseUrl, apiKey: '' }), [
    'director',
    'painter',
  ]);

  const elsewhere = { ...profile, baseUrl: 'http://127.0.0.1:9/v1', apiKey: '' };
  await assert.rejects(studio.saveProfile(elsewhere), /Enter the API key again/);
  await assert.rejects(studio.discover(elsewhere), /Enter the API key again/);
  await assert.rejects(
    studio.discover({ baseUrl: service.baseUrl, apiKey: 'sk-wrong' }),
    /401: Incorrect API key: \*\*\*$/,
  );
});

test('a job is on disk before its request arrives, and a prompt cannot change the shape of that request', async (t) => {
  const { folder, service, start, ending } = await setUp(t);
  const prompt = '", "n": 100, "x": "{{model}}';
  const stagesAtArrival: string[] = [];
  service.state.intercept = () => {
    const [{ orders }] = JSON.parse(readFileSync(join(folder, 'jobs.json'), 'utf8'));
    stagesAtArrival.push(orders[0].stage);
    return false;
  };
  const job = await ending(await start({ prompt, ratio: '16:9' }));
  assert.deepEqual(stagesAtArrival, ['sent']);
  assert.deepEqual(JSON.parse(service.orders[0]?.text ?? ''), { model: 'painter', prompt, size: '1360x768' });
  assert.deepEqual(readFileSync(job.results[0]?.path ?? ''), createPng(640, 480, 1));
});

test('finished pictures are found in a folder that has moved', async (t) => {
  const { folder, studio, start, ending } = await setUp(t);
  const { id, results } = await ending(await start());
  await studio.dispose();
  const moved = `${folder}-moved`;
  t.after(() => rmSync(moved, { recursive: true }));
  renameSync(folder, moved);
  const reopened = await createMediaStudio(moved);
  const paths = reopened.findJob(id).results.map(({ path }) => path);
  assert.deepEqual(
    paths,
    results.map(({ path }) => path.replace(folder, moved)),
  );
  assert.ok(paths.length === 1 && paths.every((path) => existsSync(path)));
});

test('references are checked by their content, go to the editing endpoint, and set an automatic ratio', async (t) => {
  const { folder, service, studio, start, ending } = await setUp(t);
  const large = Buffer.concat([createPng(1, 1), Buffer.alloc(20 * 1024 * 1024)]);
  writeFiles(folder, { 'tall.png': createPng(90, 160), 'fake.png': 'a secret text', 'large.png': large });
  await assert.rejects(start({ files: [join(folder, 'fake.png')] }), /no picture/);
  await assert.rejects(start({ files: [join(folder, 'large.png')] }), /20 MB/);
  await assert.rejects(start({ files: Array(5).fill(join(folder, 'tall.png')) }), /files/);
  await assert.rejects(start({ count: 6 }), /count/);
  assert.deepEqual([studio.jobs(), service.orders], [[], []]);

  const job = await ending(await start({ files: [join(folder, 'tall.png')], automaticRatio: true, ratio: '1:1' }));
  assert.deepEqual([job.status, job.ratio, service.orders[0]?.path], ['completed', '9:16', '/v1/images/edits']);
  assert.match(service.orders[0]?.text ?? '', /name="image"; filename="image1.png"/);
  assert.equal((await studio.assets()).length, 2);
});

const FAILURES = [
  {
    name: 'a refusal',
    answer: reply({ error: { message: 'Not allowed' } }, 400),
    words: /400: Not allowed/,
    isOrderedAgain: true,
  },
  { name: 'a gateway that gives up', answer: reply({}, 504), words: /answered 504/, isLost: true },
  {
    name: 'a cut connection',
    answer: (response: ServerResponse) => response.destroy(),
    words: /did not answer/,
    isLost: true,
  },
  { name: 'an answer without a result', answer: reply({ data: [] }), words: /without a result/, isLost: true },
  {
    name: 'a result that is no picture',
    answer: reply({ data: [{ b64_json: btoa('<html>') }] }),
    words: /is no image/,
  },
];
for (const { name, answer, words, isOrderedAgain = false, isLost = false } of FAILURES) {
  test(`${name} fails its picture in words, and a resume ${isOrderedAgain ? 'orders' : 'does not order'} it again`, async (t) => {
    const { service, studio, start, ending } = await setUp(t);
    service.state.intercept = (_, response) => {
      service.state.intercept = undefined;
      answer(response);
      return true;
    };
    const job = await ending(await start({ count: 2 }));
    assert.deepEqual([job.status, job.results.length, job.canResume], ['failed', 1, !isLost]);
    assert.match(job.error ?? '', words);

    const resumed = await ending(await studio.resume(job.id));
    assert.deepEqual([resumed.status, service.orders.length], isOrderedAgain ? ['completed', 3] : ['failed', 2]);
  });
}

for (const { name, sources, cost } of [
  { name: 'one balance has paid', sources: ['plan', 'plan'], cost: [8, 'plan'] },
  { name: 'both balances have paid', sources: ['plan', 'wallet'], cost: [8, undefined] },
  { name: 'the service has not told all of it', sources: ['plan'], cost: [undefined, undefined] },
]) {
  test(`a finished job shows what is known of its cost where ${name}`, async (t) => {
    const { service, start, ending } = await setUp(t);
    const data = [{ b64_json: createPng(1, 1).toString('base64') }];
    const charges = sources.map((source) => ({ quota: 2_000, source }));
    service.state.intercept = (_, response) => Boolean(reply({ data, orvel_charge: charges.shift() })(response));
    const job = await ending(await start({ count: 2 }));
    assert.deepEqual([job.actualCredits, job.funding], cost);
  });
}

test('a picture that came while the disk took no more is there after a resume, and is not ordered again', async (t) => {
  const { folder, service, studio, start, ending } = await setUp(t);
  const list = join(folder, 'jobs.json');
  service.state.intercept = () => {
    rmSync(list);
    writeFiles(list, { 'in-the-way': '' });
    return false;
  };
  const job = await ending(await start());
  assert.deepEqual([job.status, job.canResume], ['failed', true]);
  rmSync(list, { recursive: true });
  assert.equal((await ending(await studio.resume(job.id))).status, 'completed');
  assert.equal(service.orders.length, 1);
});

for (const isAnnounced of [true, false]) {
  test(`a download of 2 GB, ${isAnnounced ? '' : 'un'}announced, is given up and leaves nothing`, async (t) => {
    const { folder, service, start, ending } = await setUp(t);
    const keys: unknown[] = [];
    using store = await startServer(({ headers }, response) => {
      keys.push(headers.authorization);
      response.writeHead(200, isAnnounced ? { 'content-length': 2 ** 31 } : {});
      const pour = () => response.write(Buffer.alloc(1024 * 1024));
      response.on('drain', pour);
      pour();
    });
    service.state.intercept = (_, response) =>
      Boolean(reply({ data: [{ url: `http://127.0.0.1:${store.port}/a.png` }] })(response));
    assert.equal((await ending(await start())).error, 'The result is larger than 40 MB.');
    assert.deepEqual([keys, globSync(`${folder}/results/*/*`)], [[undefined], []]);
  });
}

test('a video is ordered once, through a cancel, two resumes at a time and a failing poll', async (t) => {
  const { folder, service, studio, start, ending } = await setUp(t, 'video');
  writeFiles(folder, { 'a.png': createPng(4, 4) });
  await assert.rejects(start({ duration: 60 }), /4 to 12 seconds/);
  const surplus = { files: Array(2).fill(join(folder, 'a.png')), referenceMode: 'first_frame' } as const;
  await assert.rejects(start(surplus), /takes one picture/);
  const job = await start({
    count: 3,
    resolution: '720P',
    files: [join(folder, 'a.png')],
    referenceMode: 'first_frame',
  });
  await waitFor('a poll', () => service.state.polls > 0);
  const { content, ...fields } = JSON.parse(service.orders[0]?.text ?? '');
  assert.deepEqual(fields, { model: 'director', ratio: '1:1', resolution: '720p', duration: 4 });
  assert.deepEqual(
    content.map(({ type, role }: Record<string, string>) => role ?? type),
    ['text', 'first_frame'],
  );

  assert.equal((await studio.cancel(job.id)).status, 'interrupted');
  await assert.rejects(studio.cancel('nobody'), /Unknown media task/);
  service.state.taskStatus = 'succeeded';
  service.state.intercept = (_, response) => {
    service.state.intercept = undefined;
    return Boolean(reply({}, 502)(response));
  };
  await Promise.all([studio.resume(job.id), studio.resume(job.id)]);
  const { status, results } = await ending(job);
  assert.deepEqual([status, results.map(({ mime }) => mime), service.orders.length], ['completed', ['video/mp4'], 1]);
});

for (const { kind, isResumedAtOnce } of [
  { kind: 'image', isResumedAtOnce: false },
  { kind: 'image', isResumedAtOnce: true },
  { kind: 'video', isResumedAtOnce: true },
] as const) {
  test(`a cancel before the service has answered does not lose the ${kind}${isResumedAtOnce ? ' to a resume' : ''}`, async (t) => {
    const { service, studio, start } = await setUp(t, kind);
    const answer = Promise.withResolvers<void>();
    Object.assign(service.state, { hold: answer.promise, taskStatus: 'succeeded' });
    const { id } = await start();
    await waitFor('the order', () => service.orders.length > 0);
    assert.equal((await studio.cancel(id)).status, 'interrupted');
    if (isResumedAtOnce) await studio.resume(id);
    answer.resolve();
    await waitFor('the result', () => studio.findJob(id).status === 'completed');
    assert.deepEqual([studio.findJob(id).results.length, service.orders.length], [1, 1]);
  });
}

test('a job whose answer was lost is ordered once, whenever it is asked for again under its name', async (t) => {
  const { service, studio, profile, ending } = await setUp(t);
  const request = { id: 'named-by-the-window', profileId: profile.id, prompt: 'A cat' };
  const ask = () => studio.generateOnce(request.id, () => studio.generate(request));
  const [job] = await Promise.all([ask(), ask()]);
  await ending(job);
  assert.deepEqual([(await ask()).status, studio.jobs().length, service.orders.length], ['completed', 1, 1]);
  await assert.rejects(studio.generate({ ...request, id: '../../elsewhere' }), /id/);
});

test('failures are told in the language of the application', async (t) => {
  const { service, start, ending } = await setUp(t);
  await switchLanguage('de');
  t.after(() => switchLanguage('en'));
  service.state.intercept = (_, response) => Boolean(reply({ error: { message: 'Not allowed' } }, 400)(response));
  assert.equal((await ending(await start())).error, 'Der Dienst antwortete mit 400: Not allowed');
});

for (const isAnsweredMeanwhile of [true, false]) {
  test(`a picture that was on its way when the studio closed is fetched ${isAnsweredMeanwhile ? '' : 'and waited for '}by a resume`, async (t) => {
    const { folder, service, studio, start } = await setUp(t);
    const answer = Promise.withResolvers<void>();
    service.state.hold = answer.promise;
    const { id } = await start();
    await waitFor('the order', () => service.orders.length > 0);
    await studio.dispose();
    assert.equal(studio.findJob(id).status, 'interrupted');

    if (isAnsweredMeanwhile) {
      answer.resolve();
      await waitFor('the answer', () => globSync(`${folder}/results/*/answer-1.json`).length > 0);
    }
    const reopened = await createMediaStudio(folder);
    await reopened.resume(id);
    answer.resolve();
    await reopened.whenEnded(id);
    const { status, results } = reopened.findJob(id);
    assert.deepEqual([status, service.orders.length], ['completed', 1]);
    assert.deepEqual(globSync(`${folder}/results/*/*`), [results[0]?.path]);
  });
}

for (const end of ['SIGKILL', 'SIGTERM'] as const) {
  const name = `a picture that comes as an address after ${end} is there when its address is no longer good`;
  test(name, async (t) => {
    const { folder, service, profile } = await setUp(t);
    const answer = Promise.withResolvers<void>();
    service.state.hold = answer.promise;
    let isExpired = false;
    service.state.intercept = ({ url }, response) => {
      if (url !== '/a.png') return Boolean(reply({ data: [{ url: new URL('/a.png', service.baseUrl) }] })(response));
      return Boolean(isExpired ? reply({}, 403)(response) : response.end(createPng(4, 4)));
    };
    const host = startHost(folder, profile.id);
    await waitFor('the order', () => service.orders.length > 0);
    host.kill(end);
    await once(host.stdout, end === 'SIGKILL' ? 'close' : 'data');
    answer.resolve();
    await waitFor('the answer', () => globSync(`${folder}/results/*/answer-1.json`).length > 0);
    // Time for the courier to see that its host is still there.
    await sleep(500);
    host.kill('SIGKILL');
    await waitForFetched(folder);
    isExpired = true;

    const reopened = await createMediaStudio(folder);
    const [job] = reopened.jobs();
    assert.ok(job);
    await reopened.resume(job.id);
    await reopened.whenEnded(job.id);
    assert.deepEqual([reopened.findJob(job.id).status, service.orders.length], ['completed', 1]);
  });
}

test('a picture arrives though the machine slept for hours while it was painted', async (t) => {
  const { service, start, ending } = await setUp(t);
  const answer = Promise.withResolvers<void>();
  service.state.hold = answer.promise;
  const job = await start();
  await waitFor('the order', () => service.orders.length > 0);
  const wakeMs = Date.now() + 9 * 60 * 60_000;
  t.mock.method(Date, 'now', () => wakeMs);
  // Time for a look at the clock.
  await sleep(300);
  answer.resolve();
  assert.equal((await ending(job)).status, 'completed');
});

test('a picture whose download a quit has cut off is there when its address is no longer good', async (t) => {
  const { folder, service, studio, start } = await setUp(t);
  const downloads: ServerResponse[] = [];
  service.state.intercept = ({ url }, response) => {
    if (url !== '/a.png') return Boolean(reply({ data: [{ url: new URL('/a.png', service.baseUrl) }] })(response));
    return Boolean(downloads.push(response) > 1 && response.end(createPng(4, 4))) || true;
  };
  const { id } = await start();
  await waitFor('the download', () => downloads.length === 1);
  await studio.dispose();
  await waitForFetched(folder);
  service.state.intercept = (_, response) => Boolean(reply({}, 403)(response));

  const reopened = await createMediaStudio(folder);
  await reopened.fetchLeftJobs();
  await reopened.whenEnded(id);
  assert.equal(reopened.findJob(id).status, 'completed');
});

test('a picture that was ordered just before a quit is fetched by one process, not by two into the same file', async (t) => {
  const { folder, service, profile } = await setUp(t);
  const downloads: ServerResponse[] = [];
  let pid = 0;
  service.state.intercept = ({ url }, response) => {
    if (url === '/a.png') return Boolean(downloads.push(response));
    pid = JSON.parse(readFileSync(join(folder, 'jobs.json'), 'utf8'))[0].orders[0].courier.pid;
    return Boolean(reply({ data: [{ url: new URL('/a.png', service.baseUrl) }] })(response));
  };
  const host = startHost(folder, profile.id);
  await waitFor('the download', () => downloads.length === 1);
  host.kill();
  await once(host.stdout, 'data');
  host.kill('SIGKILL');
  await waitFor('the next download', () => downloads.length > 1);
  await waitFor('the end of who ordered it', () => !isRunning(pid) || downloads.length > 2);
  assert.equal(downloads.length, 2);
  downloads[1]?.end(createPng(4, 4));
  await waitForFetched(folder);
});

test('what was ordered when the studio closed is fetched when it opens, and nothing is ordered anew', async (t) => {
  const { folder, service, studio, start } = await setUp(t);
  const answer = Promise.withResolvers<void>();
  service.state.hold = answer.promise;
  const jobs = [await start(), await start({ count: 2 }), await start({ conversationId: 'a studio chat' })];
  await waitFor('the orders', () => service.orders.length === 4);
  await studio.dispose();
  const file = join(folder, 'jobs.json');
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  stored.find(({ id }: { id?: string }) => id === jobs[1]?.id).orders[1] = { stage: 'unsent' };
  writeFileSync(file, JSON.stringify(stored));

  const reopened = await createMediaStudio(folder);
  await reopened.fetchLeftJobs();
  answer.resolve();
  for (const { id } of jobs) await reopened.whenEnded(id);
  const statuses = jobs.map(({ id }) => reopened.findJob(id).status);
  assert.equal(reopened.findJob(jobs[1]?.id ?? '').results.length, 1);
  assert.deepEqual([statuses, service.orders.length], [['completed', 'interrupted', 'completed'], 4]);
});

test('a video that is finished after a quit is there when its link has expired', async (t) => {
  const { folder, service, studio, start } = await setUp(t, 'video');
  const { id } = await start();
  await waitFor('a poll', () => service.state.polls > 0);
  await studio.dispose();
  service.state.taskStatus = 'succeeded';
  await waitForFetched(folder);
  service.state.areLinksExpired = true;

  const reopened = await createMediaStudio(folder);
  await reopened.fetchLeftJobs();
  await reopened.whenEnded(id);
  const { status, results } = reopened.findJob(id);
  assert.deepEqual([status, service.orders.length], ['completed', 1]);
  assert.deepEqual(globSync(`${folder}/results/*/*`), [results[0]?.path]);
});

test('orders beyond the limit of a minute wait their turn, unless nobody waits for them', async (t) => {
  const { service, studio, start, ending } = await setUp(t);
  service.state.ordersOverLimit = 2;
  const job = await ending(await start({ count: 3 }));
  assert.deepEqual([job.status, job.results.length, service.orders.length], ['completed', 3, 5]);

  service.state.ordersOverLimit = 1;
  const { id } = await start();
  await waitFor('the refusal', () => service.orders.length === 6);
  await waitFor('the pause', () => service.state.ordersOverLimit === 0);
  assert.equal((await studio.cancel(id)).status, 'interrupted');
  await sleep(1_200);
  assert.equal(service.orders.length, 6);
});

test("what was paid for in an agent's failed job comes when the agent asks for it, and nothing is ordered anew", async (t) => {
  const { service, studio, start, ending } = await setUp(t, 'video');
  const refuseOnce = (_: unknown, response: ServerResponse) => {
    service.state.intercept = undefined;
    return Boolean(reply({}, 401)(response));
  };
  service.state.taskStatus = 'succeeded';
  service.state.intercept = refuseOnce;
  const refused = await ending(await start());
  await studio.follow(refused.id);
  service.state.intercept = ({ method }, response) => method === 'GET' && refuseOnce(undefined, response);
  const paid = await ending(await start());
  assert.equal(paid.status, 'failed');
  await studio.follow(paid.id);
  const statuses = [refused, paid].map(({ id }) => studio.findJob(id).status);
  assert.deepEqual([statuses, service.orders.length], [['failed', 'completed'], 2]);
});

test('an agent that asks for a failed order learns what the service has answered', async (t) => {
  const { service, studio, start, ending } = await setUp(t);
  service.state.intercept = (_, response) => Boolean(response.end('<html>'));
  const { id, error } = await ending(await start());
  assert.match(error ?? '', /Check the API URL/);
  await studio.follow(id);
  assert.equal(studio.findJob(id).error, error);
});

test('an agent orders nothing at a higher price than its user has confirmed', async (t) => {
  const { folder, service, profile } = await setUp(t);
  const studio = await createMediaStudio(join(folder, 'account'), {
    checkSession() {},
    listProfiles: async () => [{ ...profile, apiKey: MEDIA_KEY }],
    quote: async () => ({ credits: 5, affordable: true }),
    admit: async () => 5,
    findService: async () => ({ baseUrl: service.baseUrl, apiKey: MEDIA_KEY }),
    onOrderAnswered() {},
  });
  const order = (credits: number) =>
    studio.generate({ profileId: profile.id, prompt: 'A cat' }, { runId: 'a turn', credits });
  await assert.rejects(order(4), /risen to 5 credits/);
  assert.deepEqual(studio.jobs(), []);
  await studio.whenEnded((await order(5)).id);
  assert.equal(service.orders.length, 1);
});

test('a video whose line breaks while it arrives is fetched again, not called failed', async (t) => {
  const { service, start, ending } = await setUp(t, 'video');
  service.state.taskStatus = 'succeeded';
  const troubles = [
    (response: ServerResponse) =>
      response.writeHead(200, { 'content-length': 999 }).write('half', () => response.destroy()),
    reply({}, 503),
  ];
  service.state.intercept = ({ url }, response) => url === '/video' && Boolean(troubles.shift()?.(response) ?? false);
  const { status, error, results } = await ending(await start());
  assert.deepEqual([status, error, results.length, service.orders.length], ['completed', undefined, 1, 1]);
});

test('a task that the service ends as failed fails its job', async (t) => {
  const { service, start, ending } = await setUp(t, 'video');
  service.state.taskStatus = 'failed';
  assert.equal((await ending(await start())).error, 'The service ended the task as "failed"');
});

test('with a policy the models are the account’s, and a job that it does not admit is never made', async (t) => {
  const { folder, service } = await setUp(t);
  const studio = await createMediaStudio(join(folder, 'managed'), {
    checkSession() {},
    listProfiles: async () => [{ ...service.profile('image'), id: 'managed' }],
    quote: async () => ({ credits: 3, affordable: false }),
    admit: () => Promise.reject(new Error('No credits')),
    findService: async () => service.profile('image'),
    onOrderAnswered() {},
  });
  const request = { profileId: 'managed', prompt: 'A cat' };
  assert.deepEqual(await studio.quote(request), { credits: 3, affordable: false });
  await assert.rejects(studio.generate(request), /No credits/);
  await assert.rejects(studio.remove('managed'), /Models are managed by Orvel Rure/);
  assert.deepEqual(studio.jobs(), []);
});
