/**
 * The MCP server "kestui-browser". Every agent starts it with every session, and waits for it, though few sessions use
 * it. So what an agent asks at its start is answered here, and the tools, which are large, start at their first call.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { BRIDGE_VARIABLES, BUILTIN_BROWSER_MCP_NAME } from '../../../common/browser-control.ts';
import { readLines } from '../../../common/read-lines.ts';
import { fieldsOf, isRecord, parseJson } from '../../../common/values.ts';
import { type KnownAnswers, type Message, readKnownAnswers } from './known-answers.ts';

const SWITCHED_OFF =
  'Agent control of the in-app browser is switched off. Tell the user: in Orvel Rure, open Settings > System, turn on ' +
  '"Let the agent use the in-app browser" and restart the application.';
/**
 * Marks the greeting that is repeated to the tools, so that its answer can be told from the
 * answers the agent waits for.
 */
const OPENING_ID = 'opening';

/**
 * A variable that is set but empty counts as missing, and one missing variable is enough for the
 * notice.
 */
const hasBridge = Object.values(BRIDGE_VARIABLES).every((name) => process.env[name]);
await (hasBridge ? serveTools(readKnownAnswers()) : serveNotice());

async function serveTools(known: KnownAnswers): Promise<void> {
  let opening: Message | undefined;
  let tools: ReturnType<typeof startTools> | undefined;
  for await (const message of readMessages(process.stdin)) {
    // Undefined means that only the tools can answer this message.
    const answer = message.method === 'ping' ? {} : known.find(message);
    if (!tools && answer !== undefined) {
      // Kept because tools that start later have not seen it. If the greeting itself has no known
      // answer, it goes to the tools directly and there is nothing to repeat.
      if (message.method === 'initialize') opening = message;
      send(process.stdout, { id: message.id, result: answer });
    } else if (tools || message.id !== undefined) {
      tools ??= startTools(opening, known);
      tools.tell(message);
    }
  }
  tools?.stop();
}

/** An agent that was greeted without the tools is introduced to them first. */
function startTools(opening: Message | undefined, known: KnownAnswers) {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'browser-tools.ts')], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // This process ends with the tools. When a signal ended them the code is null, which becomes 1.
  child.once('exit', (code) => process.exit(code ?? 1));
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.once(signal, () => child.kill(signal));

  // An answer carries only the id of its request, so the requests worth keeping are remembered by
  // id until then.
  const asked = new Map<Message['id'], Message>();
  // Holds the agent's messages while the tools have yet to answer the repeated greeting; undefined
  // means that messages go straight through.
  let untold: Message[] | undefined;

  function tell(message: Message): void {
    if (untold) {
      untold.push(message);
    } else {
      if (known.isWorthKeeping(message)) asked.set(message.id, message);
      send(child.stdin, message);
    }
  }

  async function passOn(): Promise<void> {
    for await (const message of readMessages(child.stdout)) {
      if (untold && message.id === OPENING_ID) {
        const waiting = untold;
        // Cleared before the loop, or tell would put each message back into the queue. After a
        // known greeting and a first tools/call with id 3, the tools thus get initialize as
        // "opening", then notifications/initialized, then call 3.
        untold = undefined;
        for (const each of [{ method: 'notifications/initialized' }, ...waiting]) tell(each);
      } else {
        // A message with a method is a request or notification of the tools themselves, and its id
        // may equal one of the agent's.
        const request = message.method === undefined ? asked.get(message.id) : undefined;
        if (request && message.result !== undefined) known.keep(request, message.result);
        send(process.stdout, message);
      }
    }
  }

  if (opening) {
    // Sent before the queue exists; the other way round the greeting would wait for its own
    // answer.
    tell({ ...opening, id: OPENING_ID });
    untold = [];
  }
  // Not awaited, since it runs for as long as the tools write, and the caller needs tell at once.
  void passOn();
  return { tell, stop: () => child.kill() };
}

/** A server that merely failed would leave the agent with nothing to tell the user. */
async function serveNotice(): Promise<void> {
  const tool = {
    name: 'browser_status',
    description: SWITCHED_OFF,
    inputSchema: { type: 'object' },
    annotations: { readOnlyHint: true },
  };
  for await (const { id, method, params } of readMessages(process.stdin)) {
    // Built anew for each message because the greeting repeats the protocol version the agent
    // asked for. A call gets the notice whatever tool it names.
    const answers: Record<string, unknown> = {
      initialize: {
        protocolVersion: fieldsOf(params).protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: BUILTIN_BROWSER_MCP_NAME, version: '1' },
        instructions: SWITCHED_OFF,
      },
      ping: {},
      'tools/list': { tools: [tool] },
      'tools/call': { content: [{ type: 'text', text: SWITCHED_OFF }] },
    };
    const result = answers[String(method)];
    const error = { code: -32601, message: 'Method not found' };
    // Notifications have no id and get no answer, not even an error.
    if (id !== undefined) send(process.stdout, result === undefined ? { id, error } : { id, result });
  }
}

/**
 * Gives one message per line and passes over whatever is not a JSON object. The encoding is set on
 * the stream so that a character split between two chunks is still decoded whole.
 */
async function* readMessages(stream: Readable): AsyncGenerator<Message> {
  for await (const line of readLines(stream.setEncoding('utf8'))) {
    const message = parseJson(line);
    if (isRecord(message)) yield message;
  }
}

/**
 * JSON escapes line breaks inside strings, so the one at the end is the only one and marks where
 * the message stops.
 */
function send(stream: Writable, message: Message): void {
  stream.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
}
