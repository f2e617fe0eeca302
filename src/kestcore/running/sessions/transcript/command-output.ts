import type { ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import { isRecord } from '../../../../common/values.ts';

const MAX_LENGTH = 256 * 1024;
// While a command runs, each report brings this much of its output anew. Compact pages show it whole.
const LIVE_LENGTH = 4 * 1024;
const REPORT_INTERVAL_MS = 250;
const ENVELOPE = ['sessionUpdate', 'toolCallId', '_meta'];

interface Output {
  text: string;
  isCut: boolean;
  timer?: NodeJS.Timeout;
}

/**
 * Codex and Claude tell what a command prints in `_meta`, most of it piece by piece, and beside it name only a terminal
 * of their own. This reports how it ends so far while the command runs, and puts all of it into the update that ends the
 * call. Gives nothing for an update that tells of output alone.
 */
export function createOutputCollector(report: (call: ToolCallUpdate) => void) {
  const outputs = new Map<string, Output>();

  return function withOutput(call: ToolCallUpdate): ToolCallUpdate | undefined {
    const { toolCallId, _meta, status } = call;
    const whole = dataOf(_meta?.terminal_output);
    const piece = dataOf(_meta?.terminal_output_delta);
    const output = outputs.get(toolCallId) ?? { text: '', isCut: false };
    if (whole !== undefined) Object.assign(output, { text: whole, isCut: false });
    if (piece) output.text += piece;
    // Cutting copies all of it, so not at each piece.
    if (output.text.length > 2 * MAX_LENGTH) cut(output, MAX_LENGTH);

    if (status === 'completed' || status === 'failed') {
      clearTimeout(output.timer);
      outputs.delete(toolCallId);
      const hasOwnContent = call.content?.some(({ type }) => type !== 'terminal');
      return output.text && !hasOwnContent ? { ...call, content: toContent(output, MAX_LENGTH) } : call;
    }
    if (whole === undefined && piece === undefined) return call;
    outputs.set(toolCallId, output);
    output.timer ??= setTimeout(() => {
      output.timer = undefined;
      report({ toolCallId, content: toContent(output, LIVE_LENGTH) });
    }, REPORT_INTERVAL_MS);
    return Object.keys(call).every((key) => ENVELOPE.includes(key)) ? undefined : call;
  };
}

function dataOf(part: unknown): string | undefined {
  return isRecord(part) && typeof part.data === 'string' ? part.data : undefined;
}

function cut(output: Pick<Output, 'text' | 'isCut'>, length: number) {
  if (output.text.length <= length) return output;
  return Object.assign(output, { text: output.text.slice(-length).toWellFormed(), isCut: true });
}

function toContent({ text, isCut }: Output, length: number): ToolCallUpdate['content'] {
  const end = cut({ text, isCut }, length);
  return [{ type: 'content', content: { type: 'text', text: end.text, _meta: { truncated: end.isCut } } }];
}
