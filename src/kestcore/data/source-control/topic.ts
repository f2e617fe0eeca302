import { z } from 'zod';
import type { ScmAction, ScmMonitorProtocol, ScmStatus } from '../../../common/records/source-control.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { ApiError } from '../../base/errors.ts';
import { type TopicCalls, type TopicPeer, topicCall } from '../../base/realtime/topic.ts';
import { projectEntrySchema } from '../files/service.ts';
import { runAction } from './actions.ts';
import { readDiff } from './diff.ts';
import { projectIdOf } from './discovery.ts';
import { type FollowedProject, followProject, type Projects } from './project.ts';

const oneParams = z.object({ repository: z.string() });
const manyParams = z.object({ repositories: z.array(z.string()) });
const actionParams = oneParams.extend({ files: z.array(projectEntrySchema) });
const diffParams = oneParams.extend({
  file: projectEntrySchema,
  from: z.enum(['committed', 'staged']),
  to: z.enum(['staged', 'working']),
});

/** The topic "scm" for one socket, which follows one project at a time: the one that it listed last. */
export function openScmTopic(projects: Projects, peer: TopicPeer<ScmMonitorProtocol>): TopicCalls<ScmMonitorProtocol> {
  // Subscriptions begin and end in the order in which they were asked for.
  const enqueue = createSerialQueue();
  let following: { project: FollowedProject; end: AbortController } | undefined;

  function follow(projectId: string): FollowedProject {
    if (following?.project.id === projectId) return following.project;
    following?.end.abort();
    const end = new AbortController();
    const signal = AbortSignal.any([peer.signal, end.signal]);
    following = { end, project: followProject(projectId, projects, { ...peer, signal }) };
    return following.project;
  }

  async function requireMonitor(repoId: string) {
    const project = following?.project ?? follow(projectIdOf(repoId));
    const monitor = await project.findMonitor(repoId);
    if (!monitor || project.signal.aborted) throw new ApiError('NOT_FOUND', 'There is no such repository');
    return monitor;
  }

  async function subscribe(repoIds: string[]): Promise<ScmStatus[]> {
    const statuses: ScmStatus[] = [];
    for (const repoId of repoIds) {
      try {
        const monitor = await requireMonitor(repoId);
        await monitor.watch();
        statuses.push(await monitor.getStatus());
      } catch (error) {
        // A window does not ask again, so the others must not fail with it.
        console.warn(`[scm] ${repoId} could not be subscribed:`, error);
      }
    }
    return statuses;
  }

  const actionCall = (action: ScmAction) =>
    topicCall(actionParams, async ({ repository, files }) => {
      const monitor = await requireMonitor(repository);
      try {
        return await monitor.enqueue(() => runAction(monitor.repository, action, files));
      } finally {
        void monitor.announce({ always: true });
      }
    });

  return {
    'scm/listRepositories': topicCall(z.object({ project_id: z.string() }), async ({ project_id }) => {
      const { look, monitors } = follow(project_id);
      await look();
      return { repositories: [...monitors.values()].map(({ repository }) => repository.record) };
    }),
    'scm/subscribe': topicCall(manyParams, async ({ repositories }) => ({
      statuses: await enqueue(() => subscribe(repositories)),
    })),
    'scm/unsubscribe': topicCall(manyParams, ({ repositories }) =>
      enqueue(async () => {
        for (const repoId of repositories) following?.project.monitors.get(repoId)?.unwatch();
      }),
    ),
    'scm/status': topicCall(oneParams, async ({ repository }) => (await requireMonitor(repository)).getStatus(true)),
    'scm/diff': topicCall(diffParams, async (request) =>
      readDiff((await requireMonitor(request.repository)).repository, request),
    ),
    'scm/stage': actionCall('stage'),
    'scm/unstage': actionCall('unstage'),
    'scm/discard': actionCall('discard'),
  };
}
