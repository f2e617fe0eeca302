/*
 * Extracts the script from a prompt and calls tools on the MCP servers of a session. Connections
 * are opened at the first call to a server and kept per session and server name. The SDK is
 * imported as a type only here and loaded when the first connection is made.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Session } from './session.ts';

/**
 * Holds promises rather than clients, so that calls made while a connection is still opening share
 * it. The weak keys let a dropped session go together with its map.
 */
const clients = new WeakMap<Session, Map<string, Promise<Client>>>();

/** The script in a prompt: the user's, else what the teammates wrote, one after the other. */
export function readTeamMail(text: string): string {
  // The back-reference pairs each closing tag with its own opening one, and the `s` flag lets a
  // message span lines.
  const own = text.replaceAll(/<(teammate_message|team_notice) .*?<\/\1>/gs, '').trim();
  if (own) return own;
  // Two mails that end in the lines "say A" and "say B" give "say A ; say B".
  const scripts = [...text.matchAll(/<teammate_message [^\n]*>\n(.*?)\n<\/teammate_message>/gs)];
  // The mail that hands a task over ends with its description.
  return scripts.map(([, script = '']) => script.split('\n').at(-1)).join(' ; ') || 'say Noted.';
}

export async function callTool(
  session: Session,
  serverName: string,
  name: string,
  input: Record<string, unknown>,
): Promise<string> {
  const connected = clients.get(session) ?? new Map<string, Promise<Client>>();
  const client = connected.get(serverName) ?? connect(session, serverName);
  // Stored before the first await, so that a second call cannot start another connection.
  clients.set(session, connected.set(serverName, client));
  const { content } = await (await client).callTool({ name, arguments: input });
  const answer = Array.isArray(content) ? content.map(({ text }) => text).join('\n') : '';
  // As Gemini, which takes an answer in JSON for the structured one.
  if (answer.startsWith('[')) throw new Error(`${name}: expected record, received array`);
  return answer;
}

async function connect({ servers }: Session, serverName: string): Promise<Client> {
  const server = servers.find(({ name }) => name === serverName);
  // Sessions list variables and headers as name and value pairs, while the transports take plain
  // objects. Of two equal names the later wins.
  const toRecord = (pairs: { name: string; value: string }[]) =>
    Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const client = new Client({ name: 'scripted', version: '1' });
  if (server && 'command' in server) {
    const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
    await client.connect(new StdioClientTransport({ ...server, env: toRecord(server.env) }));
  } else if (server && 'url' in server) {
    const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
    const requestInit = { headers: toRecord(server.headers) };
    await client.connect(new StreamableHTTPClientTransport(new URL(server.url), { requestInit }));
  }
  return client;
}
