import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { isRecord } from '../../../../common/values.ts';

const MAX_LENGTH = 256 * 1024;

/**
 * Codex tells what a command prints piece by piece in `_meta`, and beside it names only a terminal of its own. This puts
 * the whole into the update that ends the call.
 */
export function createOutputCollector() {
  const outputs = new Map<string, string>();

  return function withOutput(call: ToolCallUpdate): ToolCallUpdate {
    const piece = call._meta?.terminal_output_delta;
    const output = outputs.get(call.toolCallId) ?? '';
    const text = isRecord(piece) && typeof piece.data === 'string' ? (output + piece.data).slice(-MAX_LENGTH) : output;
    if (call.status !== 'completed' && call.status !== 'failed') {
      if (text) outputs.set(call.toolCallId, text);
      return call;
    }
    outputs.delete(call.toolCallId);
    if (!text || call.content?.length) return call;
    return { ...call, content: [{ type: 'content', content: { type: 'text', text } }] };
  };
}
