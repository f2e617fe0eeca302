import { randomUUID } from 'node:crypto';
import type { ImageContent, ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable';
import type { ToolResultPart } from 'ai';
import { errorMessage } from '../../../../common/values.ts';
import type { ToolCallMeta } from '../../../base/acp/kestrix-contract.ts';
import { isInside } from '../../../base/folders.ts';
import { untilAborted } from '../../../base/waiting.ts';
import { toModelPictures } from '../../../data/files/model-picture.ts';
import { followLinks } from '../../../data/files/service.ts';
import type { RequestedCall } from '../model/ask.ts';
import type { Operation, Reach, Tool, ToolContext } from '../tools/tool.ts';
import { choicesFor, needsPermission } from './permissions.ts';
import type { Turn } from './turn-parts.ts';

const CUT = 'Your answer was cut at its limit in the middle of this call, which did not run. Write in smaller pieces.';
const DECLINED = 'The user declined this call';

/** Takes one call from its announcement to its result. Whatever goes wrong in a tool is the model's to hear. */
export async function runToolCall(
  call: RequestedCall,
  turn: Turn,
  context: ToolContext,
): Promise<ToolResultPart['output']> {
  const tool = turn.getTools().find(({ name }) => name === call.toolName);
  const operation = await prepare(tool, call, context);
  const meta: ToolCallMeta = { name: tool?.mcp?.tool ?? call.toolName, mcpServer: tool?.mcp?.server };
  const card = {
    // Providers reuse their own ids from one answer to the next.
    toolCallId: randomUUID(),
    title: operation.title,
    kind: tool?.kind ?? 'other',
    rawInput: call.input,
    content: operation.preview && [operation.preview],
    _meta: { kestrix: meta },
  };
  const hasCard = tool === undefined || tool.kind !== undefined;

  async function show(
    status: ToolCallUpdate['status'],
    content?: ToolCallContent[],
    isCancelled?: true,
  ): Promise<void> {
    const update = { toolCallId: card.toolCallId, status, content };
    const _meta = { kestrix: { ...meta, isCancelled } };
    if (hasCard) await turn.tell({ sessionUpdate: 'tool_call_update', ...update, _meta });
  }

  if (hasCard) await turn.tell({ sessionUpdate: 'tool_call', ...card, status: 'pending' });
  try {
    if (operation.reach && !(await isPermitted(operation.reach, card, turn))) {
      await show('failed', undefined, true);
      return { type: 'error-text', value: DECLINED };
    }
    await show('in_progress');
    turn.signal.throwIfAborted();
    const result = await operation.run();
    const { text, pictures } = typeof result === 'string' ? { text: result, pictures: [] } : result;
    const shown = pictures.map(
      (picture): ToolCallContent => ({ type: 'content', content: { ...picture, type: 'image' } }),
    );
    await show('completed', [operation.preview ?? textContent(text), ...shown]);
    return await withPictures(text, pictures);
  } catch (error) {
    if (turn.signal.aborted) {
      await show('failed', undefined, true);
      throw error;
    }
    await show('failed', [textContent(errorMessage(error))]);
    return { type: 'error-text', value: errorMessage(error) };
  }
}

/** The text comes first and once, since some providers count each text as a result. */
async function withPictures(text: string, pictures: readonly ImageContent[]): Promise<ToolResultPart['output']> {
  const checked = await Promise.allSettled(
    pictures.map(({ data }) => toModelPictures(Buffer.from(data, 'base64'), pictures.length)),
  );
  const notes = checked.flatMap((each) => {
    if (each.status === 'rejected') return `[${errorMessage(each.reason)}]`;
    return each.value.isReduced ? `[A picture of ${each.value.size}]` : [];
  });
  const files = checked.flatMap((each) =>
    each.status === 'fulfilled'
      ? each.value.pictures.map(({ data, mimeType }) => ({
          type: 'file' as const,
          mediaType: mimeType,
          data: { type: 'data' as const, data },
        }))
      : [],
  );
  const told = [text, ...notes].join('\n');
  return files.length > 0
    ? { type: 'content', value: [{ type: 'text', text: told }, ...files] }
    : { type: 'text', value: told };
}

/** A call that cannot be understood becomes an operation that fails, so that the user sees it like any other. */
async function prepare(tool: Tool | undefined, call: RequestedCall, context: ToolContext): Promise<Operation> {
  try {
    if (call.isCut) throw new Error(CUT);
    if (!tool) throw new Error(`There is no tool named ${call.toolName}`);
    return await tool.prepare(call.input, context);
  } catch (error) {
    return { title: call.toolName, run: () => Promise.reject(error) };
  }
}

async function isPermitted(reach: Reach, card: ToolCallUpdate, turn: Turn) {
  const { journal, readablePaths = [], signal, requestPermission } = turn;
  if (!(await needsPermission(reach, journal.entries))) return true;
  if (reach.type === 'read') {
    const places = await Promise.all(readablePaths.map((path) => followLinks(path)));
    if (places.some((place) => isInside(place, reach.path))) return true;
  }

  const choices = await choicesFor(reach);
  signal.throwIfAborted();
  const options = choices.map(({ grants: _, ...option }) => option);
  // A stop must not wait for a client that never answers.
  const { outcome } = await untilAborted(requestPermission(card, options), signal);

  const choice = choices.find(({ optionId }) => outcome.outcome === 'selected' && optionId === outcome.optionId);
  if (!choice || choice.optionId === 'cancel') return false;
  journal.append(...choice.grants.map((grant) => ({ type: 'grant', grant }) as const));
  return true;
}

function textContent(text: string): ToolCallContent {
  return { type: 'content', content: { type: 'text', text } };
}
