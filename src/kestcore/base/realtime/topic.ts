import type { z } from 'zod';
import {
  type CallName,
  type CallResult,
  type Notice,
  RpcError,
  type TopicProtocol,
} from '../../../common/topic-protocol.ts';
import { errorMessage, isRecord } from '../../../common/values.ts';
import { ApiError } from '../errors.ts';
import { parseInput } from '../validation.ts';

const RPC_METHOD_NOT_FOUND = -32601;
const RPC_INVALID_PARAMS = -32602;
const RPC_INTERNAL_ERROR = -32603;
const RPC_REFUSED = -32000;

/** One socket, as a topic sees it. What the window asked for ends with `signal`. */
export interface TopicPeer<Protocol extends TopicProtocol> {
  notify(notice: Notice<Protocol>): void;
  signal: AbortSignal;
}

/** `id` is that of the request; a notification has none. */
type TopicCall<Result> = (params: unknown, id: number | undefined) => Result | Promise<Result>;

export type TopicCalls<Protocol extends TopicProtocol = TopicProtocol> = {
  [Name in CallName<Protocol>]: TopicCall<CallResult<Protocol, Name>>;
};

/** Called once for each socket, at its first message on the topic. */
export type OpenTopic = (peer: { notify(notice: object): void; signal: AbortSignal }) => Promise<TopicCalls>;

export function topicCall<Params, Result>(
  schema: z.ZodType<Params>,
  handle: (params: Params, id: number | undefined) => Result | Promise<Result>,
): TopicCall<Result> {
  return (params, id) => handle(parseInput(schema, params), id);
}

/** Answers the function that takes the socket's messages. Calls begin in their order; every request is answered. */
export function serveTopic(open: OpenTopic, sendMessage: (message: object) => void, signal: AbortSignal) {
  const send = (message: object) => sendMessage({ jsonrpc: '2.0', ...message });
  const opening = open({ notify: send, signal });
  // Each call reports this failure.
  opening.catch(() => {});

  return async (message: unknown): Promise<void> => {
    if (!isRecord(message)) return;
    const method = String(message.method);
    const id = typeof message.id === 'number' ? message.id : undefined;
    try {
      const calls = await opening;
      if (signal.aborted) return;
      const call = Object.hasOwn(calls, method) ? calls[method] : undefined;
      if (!call) throw new RpcError(RPC_METHOD_NOT_FOUND, `There is no method ${method}`);
      const result = (await call(message.params, id)) ?? null;
      if (id !== undefined) send({ id, result });
    } catch (failure) {
      if (signal.aborted) return;
      const error = describeFailure(failure);
      if (error.code === RPC_INTERNAL_ERROR) console.error(`[realtime] ${method} failed:`, failure);
      if (id !== undefined) send({ id, error });
    }
  };
}

function describeFailure(failure: unknown): { code: number; message: string; data?: unknown } {
  const message = errorMessage(failure);
  if (failure instanceof RpcError) return { code: failure.code, message, data: failure.data };
  if (!(failure instanceof ApiError)) return { code: RPC_INTERNAL_ERROR, message };
  const { code } = failure;
  return { code: code === 'BAD_REQUEST' ? RPC_INVALID_PARAMS : RPC_REFUSED, message, data: { code } };
}
