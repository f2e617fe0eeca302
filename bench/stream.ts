/*
 * Measures how fast text from an agent reaches a client's socket: the wait for a first token, and
 * the delay of each chunk with and without a second agent flooding. Every scenario runs on one
 * backend, so their order matters: first tokens come first, then a quiet chat, then the same chat
 * beside the flood. The results rest on the arrival times that the test socket notes for its
 * frames, matched to a turn by its id.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { ModelProvider } from '../src/common/records/provider.ts';
import type { ResponseStreamEvent } from '../src/common/records/stream.ts';
import type { TestSocket } from '../test/support/backend-client.ts';
import type { Chat } from '../test/support/chat.ts';
import { readMemoryMb } from '../test/support/processes.ts';
import { STUB_MODEL, startProviderStub } from '../test/support/provider-stub.ts';
import { startScriptedBackend } from '../test/support/scripted-backend.ts';
import { findAssistantOf } from '../test/support/scripted-conversation.ts';
import { type Figure, median } from './figure.ts';

/**
 * At 500 a second, one measured turn streams for about four seconds.
 */
const CHUNKS = 2_000;
const CHUNKS_PER_SECOND = 500;
const FIRST_TOKEN_ROUNDS = 9;
/** Who writes a message gives the engine this long to start. */
const TYPING_MS = 2_000;

type Backend = Awaited<ReturnType<typeof startScriptedBackend>>;

export async function measure(): Promise<Figure[]> {
  await using backend = await startScriptedBackend();
  // Before anything else, which would do a part of the first message's work.
  const firstTokens = await measureFirstTokens(backend);
  const [timed, loud] = await Promise.all([backend.openChat(), backend.openChat()]);
  // Both chats finish a first turn here, so that the cost of opening them falls into neither of
  // the measured turns.
  await Promise.all([timed.talk('clock 200 1000'), loud.talk('say ready')]);
  const aloneMs = await measureDelayMs(backend, timed);

  // Sent without waiting for a reply as talk does, so that the flood runs beside the timed turn.
  await loud.send('flood');
  const besideFloodMs = await measureDelayMs(backend, timed);
  // One reading just after the timed turn, not the peak of the flood.
  const memoryMb = readMemoryMb(backend.child.pid);

  const name = `From an agent's chunk to the socket, at ${CHUNKS_PER_SECOND} a second`;
  return [
    ...firstTokens,
    { name, value: aloneMs, unit: 'ms', aim: { atMost: 2 } },
    { name: 'The same while another agent floods', value: besideFloodMs, unit: 'ms' },
    { name: "The backend's memory during the flood", value: memoryMb, unit: 'MB' },
  ];
}

/** With a provider that answers at once. A conversation's first message opens its session and connects its tools. */
async function measureFirstTokens(backend: Backend): Promise<Figure[]> {
  using stub = await startProviderStub();
  const provider = await backend.call<ModelProvider>('POST', '/api/providers', stub.provider);
  const assistantId = (await findAssistantOf(backend, 'kestrix')).id;
  const rounds = [];
  // The preparation and the pause stand before the loop, so they precede the first round only and
  // are in no measured time.
  await backend.call('POST', '/api/agents/kestrix/prepare');
  await delay(TYPING_MS);
  for (let round = 0; round < FIRST_TOKEN_ROUNDS; round += 1) {
    const chat = await backend.openChat({ assistantId, model: { provider_id: provider.id, model: STUB_MODEL } });
    // The properties are awaited in order, so firstMs belongs to the chat's first turn and laterMs
    // to its second.
    rounds.push({
      firstMs: await measureFirstTokenMs(backend, chat),
      laterMs: await measureFirstTokenMs(backend, chat),
    });
  }
  const name = "From a send to kestrix's first token";
  // Only round 0 shows the state after a start. It also counts as one of the nine values in the
  // median for new conversations.
  return [
    {
      name: `${name}, in the first message after a start`,
      value: rounds[0]?.firstMs ?? Number.NaN,
      unit: 'ms',
      aim: { atMost: 150 },
    },
    { name: `${name}, in a new conversation`, value: median(rounds.map(({ firstMs }) => firstMs)), unit: 'ms' },
    { name: `${name}, in later turns`, value: median(rounds.map(({ laterMs }) => laterMs)), unit: 'ms' },
  ];
}

/**
 * Waits for the whole turn, then looks back for its first text frame. The time ends at that
 * frame's arrival, so the rest of the reply does not count.
 */
async function measureFirstTokenMs({ socket }: Backend, chat: Chat): Promise<number> {
  const sentAtMs = performance.now();
  const { turn_id } = await chat.talk('Hello');
  const first = socket.frames.find(({ data }) => data.turn_id === turn_id && data.type === 'content');
  if (!first) throw new Error('The turn had no text');
  return first.receivedAtMs - sentAtMs;
}

async function measureDelayMs({ socket }: Backend, chat: Chat): Promise<number> {
  const { turn_id } = await chat.talk(`clock ${CHUNKS} ${CHUNKS_PER_SECOND}`);
  return median(listDelaysMs(socket, turn_id));
}

/** Each chunk holds the moment at which it left the agent, on the clock that all processes of a machine share. */
export function listDelaysMs(socket: TestSocket, turnId: string): number[] {
  // Turns a reading of performance.now() into one of the shared clock, in milliseconds. With
  // 900,000 on the shared clock and 1,000 here, the offset is 899,000. A frame received at 1,500
  // then arrived at 900,500, and a chunk stamped 900,498,000,000 ns took 2 ms.
  const clockOffsetMs = Number(process.hrtime.bigint()) / 1e6 - performance.now();
  return socket.frames.flatMap(({ data, receivedAtMs }) => {
    const frame: ResponseStreamEvent = data;
    if (frame.turn_id !== turnId || frame.type !== 'content' || typeof frame.data === 'string') return [];
    // A frame may carry several chunks, each with its own stamp, and yields one delay for each.
    // Without the trim, a blank at either end would give an empty entry, which Number reads as 0.
    const sentAtNs = frame.data.content.trim().split(' ');
    return sentAtNs.map((time) => receivedAtMs + clockOffsetMs - Number(time) / 1e6);
  });
}
