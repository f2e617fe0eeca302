/*
 * Compares the backend's file search and repository status with `find` and `git status` on the
 * same generated files. Both parts share one backend but use folders of their own: each writes its
 * files, opens the folder as a project and then asks over a topic. Every sample times the backend
 * and the command one after the other, so that a busy machine weighs on both. The aims for the
 * whole search and for the status are multiples of what the commands took.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { FsMonitorProtocol } from '../src/common/records/explorer.ts';
import type { ScmMonitorProtocol } from '../src/common/records/source-control.ts';
import { startTestBackend, type TestBackend } from '../test/support/backend.ts';
import { createRepository, PLAIN_GIT_ENVIRONMENT } from '../test/support/git.ts';
import { openProject } from '../test/support/projects.ts';
import { createTemporaryFolder, writeFiles } from '../test/support/temporary-folder.ts';
import { openTopic } from '../test/support/topic-client.ts';
import { type Figure, median, repeat } from './figure.ts';

const RUNS = 9;
const FILES_IN_A_FOLDER = 100;

const run = promisify(execFile);

export async function measure(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  await using backend = await startTestBackend({ env: PLAIN_GIT_ENVIRONMENT });
  return [
    ...(await measureSearch(backend, join(folder.path, 'searched'))),
    ...(await measureStatus(backend, join(folder.path, 'repository'))),
  ];
}

/** For a name that is in every tenth folder, so that the search has to go through the whole tree. */
async function measureSearch(backend: TestBackend, folder: string): Promise<Figure[]> {
  writeFiles(folder, sampleFiles(100_000));
  const roots = [(await openProject(backend, folder)).ref()];
  using fs = await openTopic<FsMonitorProtocol>(backend, 'fs');
  const samples = await repeat(RUNS, async () => {
    // The number of frames so far is the index of the next one to arrive. This holds as long as
    // nothing else makes the topic send. The first hits are timed by that frame's arrival, not by
    // the answer to the request.
    const [startMs, firstFrame] = [performance.now(), fs.frames.length];
    // Among the numbers 0 to 99,999, one in a thousand ends in 999 (`file-999.ts`,
    // `file-1999.ts`), which makes 100. The check keeps a search that misses files from passing as
    // a fast one.
    assert.equal((await fs.request('fs/search', { roots, query: '999.' })).total, 100);
    const wholeMs = performance.now() - startMs;
    const firstMs = (fs.frames[firstFrame]?.receivedAtMs ?? Number.NaN) - startMs;
    return { firstMs, wholeMs, findMs: await time(() => run('find', [folder, '-type', 'f', '-ipath', '*999.*'])) };
  });
  const of = (name: keyof (typeof samples)[number]) => median(samples.map((sample) => sample[name]));
  return [
    { name: 'Name search in 100,000 files: first hits', value: of('firstMs'), unit: 'ms', aim: { atMost: 50 } },
    { name: 'Name search: the whole', value: of('wholeMs'), unit: 'ms', aim: { atMost: 2 * of('findMs') } },
    { name: 'The same with find', value: of('findMs'), unit: 'ms' },
  ];
}

async function measureStatus(backend: TestBackend, folder: string): Promise<Figure[]> {
  createRepository(folder, sampleFiles(20_000));
  // Overwrites the first 50 files of the repository, since the same index gives the same path for
  // any count. These are the 50 resources that the status has to list.
  writeFiles(folder, Object.fromEntries(Object.keys(sampleFiles(50)).map((path) => [path, 'changed'])));
  const { id } = await openProject(backend, folder);
  using scm = await openTopic<ScmMonitorProtocol>(backend, 'scm');
  const repository = (await scm.request('scm/listRepositories', { project_id: id })).repositories[0]?.repo_id;
  const samples = await repeat(RUNS, async () => ({
    ownMs: await time(async () => assert.equal((await scm.request('scm/status', { repository })).resources.length, 50)),
    gitMs: await time(() => run('git', ['-C', folder, 'status'])),
  }));
  const [ownMs, gitMs] = [median(samples.map((one) => one.ownMs)), median(samples.map((one) => one.gitMs))];
  return [
    { name: 'Status of a repository of 20,000 files', value: ownMs, unit: 'ms', aim: { atMost: 1.5 * gitMs } },
    { name: 'The same with git status', value: gitMs, unit: 'ms' },
  ];
}

/**
 * Empty files, 100 to a folder and 25 folders to a package. Index 2,650 falls into folder 26 and
 * package 1, which gives `package-1/module-26/file-2650.ts`.
 */
function sampleFiles(count: number): Record<string, string> {
  const pathOf = (index: number) => {
    const folder = Math.floor(index / FILES_IN_A_FOLDER);
    return `package-${Math.floor(folder / 25)}/module-${folder}/file-${index}.ts`;
  };
  return Object.fromEntries(Array.from({ length: count }, (_, index) => [pathOf(index), '']));
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const startMs = performance.now();
  await work();
  return performance.now() - startMs;
}
