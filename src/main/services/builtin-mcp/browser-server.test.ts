/*
 * Starts the browser MCP server as a real child process and speaks to it over standard input and
 * output, once with the bridge variables set and once without them. The connections share one
 * temporary home, where the server keeps what the tools said of themselves. The first test
 * therefore depends on its order: the first connection has to start the tools and fill that store,
 * and the second is answered from it.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { listProcesses } from '../../../../test/support/processes.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { BRIDGE_VARIABLES } from '../../../common/browser-control.ts';
import { launchScript } from './scripts.ts';

const home = createTemporaryFolder();
after(home.remove);
// Nobody listens there, and no tool is asked to do more than say so.
const BRIDGE = { [BRIDGE_VARIABLES.port]: '9', [BRIDGE_VARIABLES.token]: 'none' };

async function connect(env: Record<string, string> = {}) {
  const client = new Client({ name: 'test', version: '1' });
  // HOME stands last, so that the store of known answers lands in the temporary folder whatever a
  // test passes in.
  const transport = new StdioClientTransport({
    ...launchScript('builtin-mcp-browser'),
    env: { ...env, HOME: home.path },
  });
  await client.connect(transport);
  // The tools run as a child of the server, so a process with the server as its parent means they
  // have started.
  const hasTools = () => listProcesses().some(({ parentPid }) => parentPid === transport.pid);
  return { client, hasTools, [Symbol.asyncDispose]: () => client.close() };
}

test('an agent gets the list of browser tools before they run, and the same ones when they do', async () => {
  await using first = await connect(BRIDGE);
  const { tools } = await first.client.listTools();
  assert.ok(tools.some(({ name }) => name === 'take_snapshot'));

  await using second = await connect(BRIDGE);
  assert.deepEqual((await second.client.listTools()).tools, tools);
  // The greeting and the list came from the store, so nothing has been started yet.
  assert.equal(second.hasTools(), false);
  // Two calls at once: the first starts the tools, and both have to survive the wait until the
  // tools have been greeted.
  const answers = await Promise.all([1, 2].map(() => second.client.callTool({ name: 'list_pages', arguments: {} })));
  assert.deepEqual(
    answers.map(({ isError }) => isError),
    [true, true],
  );
  assert.ok(second.hasTools());
});

test('while it is switched off, the browser has one tool, which says where to switch it on', async () => {
  await using session = await connect();
  const [tool] = (await session.client.listTools()).tools;
  const answer = await session.client.callTool({ name: tool?.name ?? '', arguments: {} });
  assert.match(JSON.stringify(answer.content), /open Settings > System, turn on/);
});
