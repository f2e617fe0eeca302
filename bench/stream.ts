import type { ResponseStreamEvent } from '../src/common/records/stream.ts';
import type { TestSocket } from '../test/support/backend-client.ts';
import type { Chat } from '../test/support/chat.ts';
import { readMemoryMb } from '../test/support/processes.ts';
import { startScriptedBackend } from '../test/support/scripted-backend.ts';
import { type Figure, median } from './figure.ts';

const CHUNKS = 2_000;
const CHUNKS_PER_SECOND = 500;

type Backend = Awaited<ReturnType<typeof startScriptedBackend>>;

export async function measure(): Promise<Figure[]> {
  await using backend = await startScriptedBackend();
  const [timed, loud] = await Promise.all([backend.openChat(), backend.openChat()]);
  await Promise.all([timed.talk('clock 200 1000'), loud.talk('say ready')]);
  const aloneMs = await measureDelayMs(backend, timed);

  await loud.send('flood');
  const besideFloodMs = await measureDelayMs(backend, timed);
  const memoryMb = readMemoryMb(backend.child.pid);

  const name = `From an agent's chunk to the socket, at ${CHUNKS_PER_SECOND} a second`;
  return [
    { name, value: aloneMs, unit: 'ms', aim: { atMost: 2 } },
    { name: 'The same while another agent floods', value: besideFloodMs, unit: 'ms' },
    { name: "The backend's memory during the flood", value: memoryMb, unit: 'MB' },
  ];
}

async function measureDelayMs({ socket }: Backend, chat: Chat): Promise<number> {
  const { turn_id } = await chat.talk(`clock ${CHUNKS} ${CHUNKS_PER_SECOND}`);
  return median(listDelaysMs(socket, turn_id));
}

/** Each chunk holds the moment at which it left the agent, on the clock that all processes of a machine share. */
export function listDelaysMs(socket: TestSocket, turnId: string): number[] {
  const clockOffsetMs = Number(process.hrtime.bigint()) / 1e6 - performance.now();
  return socket.frames.flatMap(({ data, receivedAtMs }) => {
    const frame: ResponseStreamEvent = data;
    if (frame.turn_id !== turnId || frame.type !== 'content' || typeof frame.data === 'string') return [];
    const sentAtNs = frame.data.content.trim().split(' ');
    return sentAtNs.map((time) => receivedAtMs + clockOffsetMs - Number(time) / 1e6);
  });
}
