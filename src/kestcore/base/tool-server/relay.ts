/**
 * A program for agents that take MCP servers only on standard input and output: it passes each line on to a tool
 * server of the backend. Those keep no session and answer in plain JSON, so there is nothing more to it.
 */
import { createInterface } from 'node:readline';
import { isRecord, parseJson } from '../../../common/values.ts';

const INTERNAL_ERROR = -32603;
const { TOOL_SERVER_URL = '', TOOL_SERVER_HEADERS = '{}' } = process.env;
const headers = {
  ...JSON.parse(TOOL_SERVER_HEADERS),
  accept: 'application/json, text/event-stream',
  'content-type': 'application/json',
};

async function pass(line: string): Promise<string> {
  try {
    const response = await fetch(TOOL_SERVER_URL, { method: 'POST', headers, body: line });
    if (!response.ok) throw new Error(`The tool server answered with the status ${response.status}`);
    return await response.text();
  } catch (error) {
    const request = parseJson(line);
    if (!isRecord(request) || request.id === undefined) return '';
    return JSON.stringify({ jsonrpc: '2.0', id: request.id, error: { code: INTERNAL_ERROR, message: String(error) } });
  }
}

createInterface({ input: process.stdin }).on('line', async (line) => {
  const answer = await pass(line);
  if (answer) process.stdout.write(`${answer}\n`);
});
