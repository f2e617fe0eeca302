/*
 * Compares the front server with the backend behind it, by making the same calls and streaming the
 * same kind of turn over both ways and subtracting. It then lets many sockets follow one turn and
 * checks that none lost a frame, and finally reads how the host's memory grows under clients that
 * never read. The turns share one conversation and so run one after another. The memory test
 * stands at the end, when the followers are closed.
 */
import { once } from 'node:events';
import { Agent, get } from 'node:http';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { ResponseStreamEvent } from '../src/common/records/stream.ts';
import { type BackendClient, createClient, type TestSocket } from '../test/support/backend-client.ts';
import { createChat } from '../test/support/chat.ts';
import { createConversation } from '../test/support/conversations.ts';
import { readMemoryMb } from '../test/support/processes.ts';
import { registerScriptedAgent } from '../test/support/scripted-conversation.ts';
import { startHeadless } from '../test/support/webui.ts';
import { type Figure, median, repeat } from './figure.ts';
import { listDelaysMs } from './stream.ts';

const CALLS = 2_000;
const FOLLOWERS = 200;
const DEAF_CLIENTS = 300;
const DEAF_MS = 5_000;

export async function measure(): Promise<Figure[]> {
  await using server = await startHeadless();
  const front = server.backend;
  // The backend's port is known only from what the server prints. The front's headers are reused,
  // so that the two ways differ in nothing but the address.
  const direct = createClient(`http://127.0.0.1:${/backendPort=(\d+)/.exec(server.getOutput())?.[1]}`, front.headers);

  // Keeps connections open between calls, so that the median shows the cost of a call and not of a
  // new connection.
  const agent = new Agent({ keepAlive: true });
  // Each pair is timed back to back and subtracted at once, so a slow spell of the machine tends
  // to hit both: 0.9 ms through the front and 0.4 ms directly add 0.5 ms.
  const addedToCalls = await repeat(
    CALLS,
    async () => (await timeCall(front, agent)) - (await timeCall(direct, agent)),
  );
  agent.destroy();

  const { assistant } = await registerScriptedAgent(front);
  const conversation = await createConversation(front, { name: 'Followed', assistant: { id: assistant.id } });
  async function measureFrameDelayMs(client: BackendClient): Promise<number> {
    using socket = await client.openSocket();
    const { turn_id } = await createChat(client, socket, conversation).talk('clock 1000 500');
    return median(listDelaysMs(socket, turn_id));
  }
  // The result is dropped: this turn bears the cost of the conversation's first one, which would
  // otherwise be charged to the front server.
  await measureFrameDelayMs(front);
  const addedToFrameMs = (await measureFrameDelayMs(front)) - (await measureFrameDelayMs(direct));

  using leader = await direct.openSocket();
  // All followers are connected before the turn starts, since one that came later could miss
  // frames through no fault of the server.
  const followers = await repeat(FOLLOWERS, front.openSocket);
  const { turn_id } = await createChat(direct, leader, conversation).talk('clock 500 100');
  await Promise.all(followers.map((socket) => socket.waitForEvent('turn.completed')));
  // The leader is connected directly and serves as the reference. A follower counts as incomplete
  // if a text frame is missing, doubled, changed or out of order.
  const incomplete = followers.filter((socket) => readStream(socket) !== readStream(leader));
  const crowdDelayMs = median(followers.flatMap((socket) => listDelaysMs(socket, turn_id)));
  // The followers are not bound with using, so they are closed by hand, and before the host's
  // memory is first read.
  for (const socket of followers) socket.close();
  const deafClientsMb = await measureDeafClientsMb(server.getPids().host, server.url);

  return [
    { name: 'What the front server adds to a call', value: median(addedToCalls), unit: 'ms', aim: { atMost: 1 } },
    { name: 'What it adds to a streamed frame', value: addedToFrameMs, unit: 'ms', aim: { atMost: 1 } },
    {
      name: `Of ${FOLLOWERS} signed-in sockets on one turn, those that lost a frame`,
      value: incomplete.length,
      unit: '',
      aim: { atMost: 0 },
    },
    { name: "From an agent's chunk to these sockets", value: crowdDelayMs, unit: 'ms' },
    {
      name: `What ${DEAF_CLIENTS} clients that ask for much and read nothing cost the host`,
      value: deafClientsMb,
      unit: 'MB',
      aim: { atMost: 50 },
    },
  ];
}

/** Strangers who each ask for the page's main script many times at once. */
async function measureDeafClientsMb(host: number | undefined, url: string): Promise<number> {
  const [script] = /\/assets\/[\w-]+\.js/.exec(await (await fetch(url)).text()) ?? [];
  const before = readMemoryMb(host);
  const clients = Array.from({ length: DEAF_CLIENTS }, () => {
    // A socket error without a listener would end the whole benchmark, and the server may well cut
    // off such clients.
    const client = connect(Number(new URL(url).port), '127.0.0.1').on('error', () => {});
    // Sixteen requests go out in one write, 4,800 over all clients, while the paused socket takes
    // in no answers.
    client.pause().write(`GET ${script} HTTP/1.1\r\nHost: x\r\n\r\n`.repeat(16));
    return client;
  });
  await delay(DEAF_MS);
  const after = readMemoryMb(host);
  // Only after the second reading, as closing the clients would let the host free what it holds
  // for them.
  for (const client of clients) client.destroy();
  return after - before;
}

async function timeCall({ url, headers }: BackendClient, agent: Agent): Promise<number> {
  const startedAt = performance.now();
  const [answer] = await once(get(`${url}/api/settings/client`, { headers, agent }), 'response');
  // Reads the body to its end, which the time should include and which frees the connection for
  // the agent's next call.
  await text(answer);
  return performance.now() - startedAt;
}

/**
 * Gives the text frames as one string, so that two sockets can be compared by content and order in
 * a single step.
 */
function readStream(socket: TestSocket): string {
  return JSON.stringify(
    socket.received<ResponseStreamEvent>('message.stream').filter(({ type }) => type === 'content'),
  );
}
