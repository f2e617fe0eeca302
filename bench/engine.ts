/*
 * Prices, in tokens, the requests that the engine sends to a stub in place of a model. One helper
 * plays a turn with ten file reads over either protocol, the other plays ten short turns after a
 * long one while an MCP server keeps failing. What the first turn would cost without a cache is
 * the yardstick for both cached prices, so it has to be measured first.
 */
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { priceForClaude } from '../test/support/claude-price.ts';
import { startTestEngine } from '../test/support/kestrix-engine.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import type { Figure } from './figure.ts';

const CALLS = 10;
const MODEL = 'claude-opus-5-5';

/** The tokens of one turn in which the model reads ten times, as Claude would count them. */
export async function measure(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  await using engine = await startTestEngine(folder.path);

  async function priceTurn(protocol: 'anthropic' | 'openai-compatible', callsAtOnce: number) {
    const session = await engine.open({ protocol, model: MODEL });
    // The tool calls name the file by a relative path, so it has to lie in the session's own
    // folder.
    cpSync(join(import.meta.dirname, 'chat.ts'), join(session.cwd, 'chat.ts'));
    // All replies are lined up before the prompt sets the turn off. One call at once makes ten
    // replies, five at once would make two.
    for (let made = 0; made < CALLS; made += callsAtOnce) {
      const toolCalls = Array.from({ length: callsAtOnce }, () => ({ name: 'ReadFile', input: { path: 'chat.ts' } }));
      session.stub.reply({ reasoning: 'Hm.', toolCalls });
    }
    await session.prompt('Read it');
    return priceForClaude(session.stub.requests.map(({ body }) => body));
  }

  /** A server that fails says something else each time, such as a process number. */
  async function readShareWithBrokenServer(): Promise<number> {
    const args = ['-e', 'console.error(process.pid); process.exit(1)'];
    const mcpServers = [{ name: 'broken', command: process.execPath, args, env: [] }];
    const session = await engine.open({ protocol: 'anthropic', model: MODEL, mcpServers });
    await session.prompt(readFileSync(join(import.meta.dirname, 'chat.ts'), 'utf8').repeat(10));
    // The requests of the long first turn, which are taken off again below, so that only the ten
    // short turns count. With 0 of 100 tokens read in the first turn and 950 of 1,100 in all, the
    // share is 950 / 1,000, or 95%.
    const { length } = session.stub.requests;
    for (let turn = 0; turn < CALLS; turn += 1) await session.prompt('And now?');
    const bodies = session.stub.requests.map(({ body }) => body);
    const [first, all] = [priceForClaude(bodies.slice(0, length)), priceForClaude(bodies)];
    return ((all.read - first.read) / (all.sent - first.sent)) * 100;
  }

  const steps = await priceTurn('anthropic', 1);
  const toFigure = (name: string, value: number, aim?: Figure['aim']) => ({ name, value, unit: 'tokens', aim });
  return [
    toFigure('price of a turn with ten tool calls, without the cache', steps.sent),
    toFigure('the same with the cache of Claude', steps.price, { atMost: steps.sent / 3 }),
    {
      name: 'read from the cache in ten turns with a broken MCP server',
      value: await readShareWithBrokenServer(),
      unit: '%',
      aim: { atLeast: 95 },
    },
    toFigure('the same behind a gateway', (await priceTurn('openai-compatible', 1)).price, { atMost: steps.sent / 3 }),
  ];
}
