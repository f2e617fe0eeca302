import type { Confirmation } from '../../src/common/records/confirmation.ts';
import type { ApiConversation, SendMessageResult } from '../../src/common/records/conversation.ts';
import type { MessagePage } from '../../src/common/records/message.ts';
import type { ResponseStreamEvent, StreamFrameType } from '../../src/common/records/stream.ts';
import type { TurnCompletedEvent } from '../../src/common/records/turn.ts';
import type { BackendClient, TestSocket } from './backend-client.ts';
import { listProcesses } from './processes.ts';
import { waitFor } from './wait-for.ts';

export type Chat = ReturnType<typeof createChat>;

/** One conversation as a window sees it: over HTTP and a socket. */
export function createChat(backend: Pick<BackendClient, 'call'>, socket: TestSocket, { id, extra }: ApiConversation) {
  const call = <Answer = unknown>(method: string, path: string, body?: unknown) =>
    backend.call<Answer>(method, `/api/conversations/${id}${path}`, body);
  const send = (content: string, more: object = {}) =>
    call<SendMessageResult>('POST', '/messages', { content, ...more });

  function frames(turnId?: string): ResponseStreamEvent[] {
    return socket
      .received<ResponseStreamEvent>('message.stream')
      .filter((frame) => frame.conversation_id === id && (turnId === undefined || frame.turn_id === turnId));
  }

  function framesOf<Type extends StreamFrameType>(type: Type, turnId?: string) {
    return frames(turnId).filter((frame): frame is Extract<ResponseStreamEvent, { type: Type }> => frame.type === type);
  }

  const textOf = (turnId: string) =>
    framesOf('content', turnId)
      .map(({ data }) => (typeof data === 'string' ? data : data.content))
      .join('');

  /** Waits for the end of a turn. */
  async function outcomeOf({ turn_id }: Pick<SendMessageResult, 'turn_id'>) {
    const completed = await socket.waitForEvent<TurnCompletedEvent>('turn.completed', (end) => end.turn_id === turn_id);
    const error = framesOf('error', turn_id)[0]?.data;
    return { ...completed, text: textOf(turn_id), error: typeof error === 'string' ? { message: error } : error };
  }

  return {
    id,
    workspace: extra.workspace ?? '',
    call,
    send,
    frames,
    framesOf,
    textOf,
    outcomeOf,
    /** Sends and waits for the end of the turn. */
    talk: async (content: string, more?: object) => outcomeOf(await send(content, more)),
    read: () => call<ApiConversation>('GET', ''),
    rows: async () => (await call<MessagePage>('GET', '/messages?limit=200&content_mode=full')).items,
    waitForText: (turn: SendMessageResult, text: string) =>
      waitFor(`the text "${text}"`, () => textOf(turn.turn_id).includes(text)),
    waitForRequest: () => waitFor('a request', async () => (await call<Confirmation[]>('GET', '/confirmations'))[0]),
    confirm: ({ call_id }: Confirmation, data: unknown) =>
      call('POST', `/confirmations/${encodeURIComponent(call_id)}/confirm`, { msg_id: 'any', data }),
  };
}

/** A command that runs for long, and that `isRunning` tells from every other one on the machine. */
export function createLongCommand() {
  const line = `sleep 600.${process.pid}${Math.floor(Math.random() * 1e9)}`;
  const find = () => listProcesses().find(({ command }) => command === line);
  const end = async () => process.kill((await waitFor('the command', find)).pid);
  return { line, isRunning: () => find() !== undefined, end };
}
