/*
 * Measures what the program costs when little happens: the bytes a window receives for a short
 * message, the processor time of an idle minute, and how much a browser receives compared with the
 * frames of a reply. Received bytes are counted through the browser's debugging protocol, and
 * processor time is read from /proc, which ties the benchmark to Linux. The idle minute comes
 * before any agent is registered in the application, and pauses keep the tail of one step out of
 * the next.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { createChat } from '../test/support/chat.ts';
import { driveChatPage } from '../test/support/chat-page.ts';
import { createConversation } from '../test/support/conversations.ts';
import { registerScriptedAgent } from '../test/support/scripted-conversation.ts';
import { startSeededApplication } from '../test/support/seeded-application.ts';
import { startHeadless, startVisitorBrowser, submitLogin } from '../test/support/webui.ts';
import type { Figure } from './figure.ts';

const CHATS = 300;
const IDLE_MS = 60_000;
/** After which nothing of a start, a page or a turn is still under way. */
const SETTLE_MS = 20_000;
/** Linux counts processor time in hundredths of a second. */
const TICK_MS = 10;

export async function measure(): Promise<Figure[]> {
  // Its server and browser are disposed of when it returns, before the application starts.
  const repeated = await measureRepetition();
  await using app = await startSeededApplication(
    Array.from({ length: CHATS }, (_, index) => ({ id: `chat-${index}`, name: `How do I speed up build ${index}?` })),
  );
  await delay(SETTLE_MS);
  const { host, backend } = app.getPids();
  const before = [host, backend].map(readProcessorMs);
  await delay(IDLE_MS);
  // The counters run from the start of each process, so only the difference from the earlier
  // reading belongs to the idle minute. A missing value ends as NaN, not as a flattering zero.
  const [hostMs = Number.NaN, backendMs = Number.NaN] = [host, backend].map(
    (pid, index) => readProcessorMs(pid) - (before[index] ?? Number.NaN),
  );

  const { assistant } = await registerScriptedAgent(app.backend);
  const chat = driveChatPage(app);
  await chat.open(assistant.id);
  // This first turn is not counted. It bears what a new conversation costs once, so that the next
  // message shows the usual traffic.
  await chat.send('say ready');
  await chat.messages.getByText('ready', { exact: true }).waitFor();
  await delay(SETTLE_MS / 2);
  const traffic = await countReceived(app.page);
  await chat.send('say hello');
  await chat.messages.getByText('hello', { exact: true }).waitFor();
  // The reply is visible by now, but what still arrives after it belongs to the message too.
  await delay(SETTLE_MS / 4);

  return [
    {
      name: `A window receives for a short message, with ${CHATS} chats`,
      value: traffic.read() / 1000,
      unit: 'kB',
      aim: { atMost: 20 },
    },
    { name: "A browser receives a reply's frames", value: repeated, unit: 'times', aim: { atMost: 1.1 } },
    { name: "The host's processor time in an idle minute", value: hostMs, unit: 'ms', aim: { atMost: 100 } },
    { name: "The backend's", value: backendMs, unit: 'ms', aim: { atMost: 100 } },
  ];
}

/** What a streamed reply sends to a browser's page, in the size of its frames. */
async function measureRepetition(): Promise<number> {
  await using server = await startHeadless();
  await using browser = await startVisitorBrowser();
  await using page = await browser.open(server.lanUrl);
  await submitLogin(page, server.password);
  await page.getByTestId('guid-input').waitFor();
  const { assistant } = await registerScriptedAgent(server.backend);
  const conversation = await createConversation(server.backend, { name: 'Followed', assistant: { id: assistant.id } });
  using socket = await server.backend.openSocket();
  const chat = createChat(server.backend, socket, conversation);
  // A first turn before counting starts, so that only the second one is compared.
  await chat.talk('say ready');

  const traffic = await countReceived(page, true);
  // Frames up to here belong to the first turn and are cut off below, as the page's counter did
  // not see them either.
  const known = socket.frames.length;
  await chat.talk('clock 1000 200');
  await delay(SETTLE_MS / 10);
  // Rebuilds the size of each frame from its name and data as the test's own socket got them. If
  // the page receives 1,050,000 against a sum of 1,000,000 here, the result is 1.05; a page that
  // got everything twice would come to about 2.
  const frames = socket.frames.slice(known).map(({ name, data }) => JSON.stringify({ name, data }).length);
  return traffic.read() / frames.reduce((sum, length) => sum + length, 0);
}

/** The bytes of answers and frames, as they are before any compression. */
async function countReceived(page: Page, isOnlySockets = false) {
  // Shared by both listeners and the returned read, which gives the total so far and does not
  // reset it.
  let bytes = 0;
  const session = await page.context().newCDPSession(page);
  session.on('Network.webSocketFrameReceived', ({ response }) => {
    bytes += response.payloadData.length;
  });
  session.on('Network.dataReceived', ({ dataLength }) => {
    if (!isOnlySockets) bytes += dataLength;
  });
  // The browser reports network events only from here on, so the listeners are attached first and
  // earlier traffic stays out.
  await session.send('Network.enable');
  return { read: () => bytes };
}

function readProcessorMs(pid: number | undefined): number {
  // The name of the program, which may hold blanks, ends with the last bracket.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
  // The part after the bracket starts with the third field of the line, so indexes 11 and 12 are
  // fields 14 and 15, the user and system time. 30 and 12 ticks make 420 ms.
  return (Number(fields[11]) + Number(fields[12])) * TICK_MS;
}
