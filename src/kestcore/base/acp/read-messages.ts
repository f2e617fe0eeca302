import type { Readable } from 'node:stream';
import type { AnyMessage } from '@agentclientprotocol/sdk/unstable';
import { isRecord, parseJson } from '../../../common/values.ts';
import { agentFailure } from './failure.ts';
import { createPacer } from './pacer.ts';

const MAX_LINE_LENGTH = 32 * 1024 * 1024;

/**
 * The messages in an agent's output, read only as fast as they are taken. The library's own reader queues without
 * limit; with this one an agent that floods fills its pipe and has to wait.
 */
export async function* readMessages(output: Readable): AsyncGenerator<AnyMessage> {
  const pace = createPacer();
  let unfinished = '';
  for await (const chunk of output.setEncoding('utf8')) {
    const startMs = performance.now();
    const lines = String(chunk).split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop() ?? '';
    if (unfinished.length > MAX_LINE_LENGTH) {
      throw agentFailure('USER_AGENT_PROTOCOL_ERROR', 'The agent sent a message that is too large');
    }
    for (const line of lines) {
      const message = parseJson(line);
      // Some agents print banners and warnings between their messages.
      if (isMessage(message)) yield message;
    }
    await pace(performance.now() - startMs);
  }
}

/** The library checks the rest. */
function isMessage(value: unknown): value is AnyMessage {
  return isRecord(value) && value.jsonrpc === '2.0';
}
