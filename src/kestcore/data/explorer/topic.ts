import { z } from 'zod';
import type { FsMonitorProtocol, WorkspaceSearchHit } from '../../../common/records/explorer.ts';
import { type TopicCalls, type TopicPeer, topicCall } from '../../base/realtime/topic.ts';
import { explainFileFailure } from '../files/failures.ts';
import { type FileService, projectEntrySchema as ref } from '../files/service.ts';
import { createOperations } from './operations.ts';
import { createPlaces } from './places.ts';
import { searchFileNames } from './search.ts';
import { createSubscriptions } from './subscriptions.ts';

const targetsParams = z.object({ targets: z.array(ref) });
const transferParams = z.object({ from: ref, to_dir: ref });
const searchParams = z.object({ roots: z.array(ref), query: z.string(), limit: z.int().positive().optional() });

/** The topic "fs" for one socket: listing and watching a project's directories, finding and changing its files. */
export function openFsTopic(files: FileService, peer: TopicPeer<FsMonitorProtocol>): TopicCalls<FsMonitorProtocol> {
  const places = createPlaces(files);
  const subscriptions = createSubscriptions(places, peer);
  const operations = createOperations(places);
  const subscribe = topicCall(targetsParams, ({ targets }) => subscriptions.subscribe(targets));
  let search: { id: number; controller: AbortController } | undefined;

  return {
    'fs/subscribe': subscribe,
    'fs/remount': subscribe,
    'fs/unsubscribe': topicCall(targetsParams, ({ targets }) => subscriptions.unsubscribe(targets)),

    'fs/search': topicCall(searchParams, (request, id = 0) => {
      // A window replaces its search without cancelling it.
      search?.controller.abort();
      search = { id, controller: new AbortController() };
      const send = (matches: WorkspaceSearchHit[]) =>
        peer.notify({ method: 'fs/searchMatch', params: { search_id: id, matches } });
      return searchFileNames(places, request, send, AbortSignal.any([peer.signal, search.controller.signal]));
    }),
    'fs/searchCancel': topicCall(z.object({ search_id: z.number() }), ({ search_id }) => {
      if (search?.id === search_id) search.controller.abort();
    }),

    'fs/rename': fileCall(z.object({ from: ref, to: ref }), ({ from, to }) => operations.rename(from, to)),
    'fs/remove': fileCall(z.object({ target: ref }), ({ target }) => operations.remove(target)),
    'fs/mkdir': fileCall(z.object({ dir: ref }), ({ dir }) => operations.mkdir(dir)),
    'fs/createFile': fileCall(z.object({ file: ref }), ({ file }) => operations.createFile(file)),
    'fs/copy': fileCall(transferParams, ({ from, to_dir }) => operations.copy(from, to_dir)),
    'fs/move': fileCall(transferParams, ({ from, to_dir }) => operations.move(from, to_dir)),
  };
}

function fileCall<Params, Result>(schema: z.ZodType<Params>, operate: (params: Params) => Promise<Result>) {
  return topicCall(schema, (params) => operate(params).catch((error) => Promise.reject(explainFileFailure(error))));
}
