/*
 * Sends JSON-RPC messages for one topic over a socket and matches what comes back. Requests wait
 * in `answers` under their id, while notices are looked up afterwards in the recorded `frames`.
 * Disposing closes the socket.
 */
import { type Notice, RpcError, type TopicProtocol } from '../../src/common/topic-protocol.ts';
import type { BackendClient } from './backend-client.ts';
import { waitFor } from './wait-for.ts';

type NoticeOf<Protocol extends TopicProtocol, Method> = Extract<Notice<Protocol>, { method: Method }>['params'];

/** Speaks JSON-RPC on one topic of a socket of its own, as a window does. */
export async function openTopic<Protocol extends TopicProtocol>(backend: BackendClient, topic: string) {
  const { socket, frames, close } = await backend.openSocket();
  const answers = new Map<number, (answer: { result: never; error?: RpcError }) => void>();
  socket.on('message', () => {
    // The newest frame is taken to be this message, so it must have been recorded before this
    // listener runs.
    const message = frames.at(-1)?.data;
    answers.get(message?.id)?.(message);
  });
  const send = (message: object) => socket.send(JSON.stringify({ name: topic, data: { jsonrpc: '2.0', ...message } }));

  function request<Name extends keyof Protocol['calls']>(method: Name, params: unknown) {
    // Entries stay in the map after their answer, so ids run 1, 2, 3. Deleting one would give an
    // id out twice.
    const id = answers.size + 1;
    return new Promise<ReturnType<Protocol['calls'][Name]>>((resolve, reject) => {
      answers.set(id, ({ result, error }) =>
        error ? reject(new RpcError(error.code, error.message, { data: error.data })) : resolve(result),
      );
      send({ id, method, params });
    });
  }

  function notices<Method extends keyof Protocol['notices']>(method: Method): NoticeOf<Protocol, Method>[] {
    return frames.filter(({ name, data }) => name === topic && data.method === method).map(({ data }) => data.params);
  }

  return {
    frames,
    request,
    notices,
    notify: (method: keyof Protocol['calls'], params: unknown) => send({ method, params }),
    // The search starts at the oldest recorded notice and takes none out, so one that came before
    // the call also counts.
    waitForNotice: <Method extends keyof Protocol['notices']>(
      method: Method,
      isWanted: (params: NoticeOf<Protocol, Method>) => boolean = () => true,
    ) => waitFor(`the notice ${String(method)}`, () => notices(method).find(isWanted)),
    [Symbol.dispose]: close,
  };
}
