/**
 * A program for agents that take MCP servers only on standard input and output: it passes each line on to a tool
 * server of the backend. Those keep no session, and answer with a stream of events that hold a message each.
 */
import { readLines } from '../../../common/read-lines.ts';
import { isRecord, parseJson } from '../../../common/values.ts';

const INTERNAL_ERROR = -32603;
const { TOOL_SERVER_URL = '', TOOL_SERVER_HEADERS = '{}' } = process.env;
const headers = {
  ...JSON.parse(TOOL_SERVER_HEADERS),
  accept: 'application/json, text/event-stream',
  'content-type': 'application/json',
};

const EVENT_DATA = 'data: ';

const say = (message: string) => process.stdout.write(`${message}\n`);

async function pass(line: string): Promise<void> {
  try {
    const response = await fetch(TOOL_SERVER_URL, { method: 'POST', headers, body: line });
    if (!response.ok) throw new Error(`The tool server answered with the status ${response.status}`);
    if (!response.body) return;
    for await (const each of readLines(response.body.pipeThrough(new TextDecoderStream()))) {
      if (each.startsWith(EVENT_DATA)) say(each.slice(EVENT_DATA.length));
    }
  } catch (error) {
    const request = parseJson(line);
    if (!isRecord(request) || request.id === undefined) return;
    say(JSON.stringify({ jsonrpc: '2.0', id: request.id, error: { code: INTERNAL_ERROR, message: String(error) } }));
  }
}

for await (const line of readLines(process.stdin.setEncoding('utf8'))) void pass(line);
