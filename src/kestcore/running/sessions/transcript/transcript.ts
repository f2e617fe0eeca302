import { randomUUID } from 'node:crypto';
import type {
  ContentChunk,
  ImageContent,
  Notice,
  Plan,
  SessionUpdate,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable';
import type { StreamFrameBody, StreamPayloads } from '../../../../common/records/stream.ts';
import type { TipErrorInfo, TipsMessageContent } from '../../../../common/records/tip.ts';
import type { AcpTerminalOutputContent } from '../../../../common/records/tool-call.ts';
import { type Retry, readNoticeCode, readRetry, readToolCallMeta } from '../../../base/acp/kestrix-contract.ts';
import { withKnownInput } from '../dialects/request-scope.ts';
import { createOutputCollector } from './command-output.ts';
import { keepOldTexts } from './old-texts.ts';
import { callIn, errorRowId, overlay, RETRYING, toErrorTip } from './row-changes.ts';
import type { NewRow, RowWriter } from './row-writer.ts';
import { type BlockKind, startTextBlock, type TextBlock } from './text-block.ts';
import { keepOutputVisible, pictureIn, toAcpToolCall, toText, toToolGroupItem } from './tool-rows.ts';

// A row is held in memory and indexed as a whole, so endless text goes on in further rows.
const MAX_BLOCK_LENGTH = 256 * 1024;

interface TranscriptOptions {
  turnId: string;
  isKestrix: boolean;
  keepPicture(picture: ImageContent): string | undefined;
}

/**
 * Turns what an agent reports in one turn into frames and stored rows, which always agree. A window joins a piece of
 * text only to its last row, so whatever adds a row ends the block of text before it.
 */
export function createTranscript(writer: RowWriter, { turnId, isKestrix, keepPicture }: TranscriptOptions) {
  const rowIds = new Set<string>();
  const openCalls = new Map<string, ToolCallUpdate>();
  /** What an agent says of them afterwards is meant for its model. */
  const refusedCallIds = new Set<string>();
  const withOutput = createOutputCollector((call) => {
    const known = openCalls.get(idOf(call));
    if (!known) return;
    recordCall(call);
    // A request for the same command would else give what it has printed as the agent's reason.
    openCalls.set(idOf(call), known);
  });
  let block: TextBlock | undefined;
  let lastTextId: string | undefined;
  let lastMessageId: string | undefined;
  let hasOutput = false;
  /** Says that the agent waits for its provider, until it is heard again. */
  let waitingTip: { id: string; content: TipsMessageContent } | undefined;

  function record(update: SessionUpdate): void {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        write('text', update);
        break;
      case 'agent_thought_chunk':
        write('thinking', update);
        break;
      case 'tool_call':
      case 'tool_call_update':
        recordCall(update);
        break;
      case 'plan':
        recordPlan(update);
        break;
      case 'notice':
        recordNotice(update);
    }
  }

  function recordNotice({ severity, title, description, _meta }: Notice): void {
    // A tip of type "error" would end the turn in every window.
    const type = severity === 'info' ? 'info' : 'warning';
    const content = [title, description].filter(Boolean).join('\n');
    const retry = readRetry(_meta);
    const tip = { type, content, code: readNoticeCode(_meta), ...(retry && describeRetry(content, retry)) } as const;
    const id = addTip(tip);
    if (retry) waitingTip = { id, content: tip };
  }

  function endWaiting(): void {
    if (!waitingTip) return;
    const { id, content } = waitingTip;
    waitingTip = undefined;
    writer.hide(id);
    writer.send(id, { type: 'tips', data: content }, { hidden: true });
  }

  function write(kind: BlockKind, { content, messageId }: ContentChunk): void {
    const piece = toText(content);
    if (piece === '') return;
    endWaiting();
    // An agent that is told something in the middle of its turn answers in a message of its own.
    const isNextMessage = messageId && messageId !== lastMessageId;
    if (block && (isNextMessage || block.kind !== kind || block.getLength() >= MAX_BLOCK_LENGTH)) endBlock();
    lastMessageId = messageId ?? lastMessageId;
    block ??= startTextBlock(writer, kind);
    if (kind === 'text') lastTextId = block.id;
    hasOutput = true;
    block.write(piece);
  }

  function endBlock(): void {
    block?.close();
    block = undefined;
  }

  function put(row: NewRow): void {
    if (row.id !== waitingTip?.id) endWaiting();
    if (rowIds.has(row.id)) {
      writer.update(row.id, row.content);
      return;
    }
    endBlock();
    writer.insert(row);
    rowIds.add(row.id);
    hasOutput = true;
  }

  /** Windows merge calls by id over the whole conversation, and some agents number theirs anew in each turn. */
  const idOf = ({ toolCallId }: ToolCallUpdate) => `${turnId}:${toolCallId}`;

  /** Gives the call's id in the conversation, and all that is known of it. */
  function recordCall(reported: ToolCallUpdate, { isAsking = false, isCancelled = false } = {}) {
    const id = idOf(reported);
    // A command that goes on in the background prints into later turns, which never heard its name.
    const isOfEarlierTurn = !isAsking && !rowIds.has(id) && typeof reported.title !== 'string';
    if (refusedCallIds.has(id) || isOfEarlierTurn) return { id, call: reported };
    const told = withOutput(isAsking ? withKnownInput(reported, openCalls.get(id)) : reported);
    if (!told) return { id, call: reported };
    const changes = keepOldTexts(told, openCalls.get(id));
    const call = overlay(openCalls.get(id) ?? changes, changes);
    const stored = rowIds.has(id) ? callIn(writer.findContent(id)) : undefined;
    if (call.status === 'completed' || call.status === 'failed') openCalls.delete(id);
    else if (!stored || openCalls.has(id)) openCalls.set(id, call);

    const picture = pictureIn(changes);
    const picturePath = picture && keepPicture(picture);
    if (isKestrix) {
      const item = { ...toToolGroupItem(id, call, picturePath), ...(isAsking && { status: 'Confirming' as const }) };
      put({ id, type: 'tool_group', content: [overlay(stored ?? {}, item)] });
      writer.send(id, { type: 'tool_group', data: [item] });
    } else {
      const update = toAcpToolCall(
        id,
        stored ? changes : { ...changes, status: changes.status ?? 'pending' },
        picturePath,
      );
      if (isCancelled) update.is_cancelled = true;
      keepOutputVisible(update, stored);
      put({ id, type: 'acp_tool_call', content: { update: overlay(stored ?? {}, update) } });
      writer.send(id, { type: 'acp_tool_call', data: { update } });
    }
    return { id, call };
  }

  function refuseCall({ toolCallId }: ToolCallUpdate): void {
    const { id } = recordCall({ toolCallId, status: 'failed' }, { isCancelled: true });
    refusedCallIds.add(id);
  }

  function recordPlan({ entries }: Plan): void {
    // What is said after a step of the plan is no part of what was said before it.
    endBlock();
    const content = { entries: entries.map(({ content, status }) => ({ content, status })), turn_id: turnId };
    const msgId = `${turnId}:plan`;
    put({ id: `plan:${msgId}`, msg_id: msgId, type: 'plan', content });
    writer.send(msgId, { type: 'plan', data: content });
  }

  function recordTerminal(content: AcpTerminalOutputContent): void {
    const msgId = content.terminal_id;
    put({ id: `term:${msgId}:${content.terminal_id}`, msg_id: msgId, type: 'acp_terminal_output', content });
    writer.send(msgId, { type: 'acp_terminal_output', data: content });
  }

  function addTip(content: TipsMessageContent): string {
    const id = content.supersedes_key ? `tip:${content.supersedes_key}` : randomUUID();
    put({ id, type: 'tips', content });
    writer.send(id, { type: 'tips', data: content });
    return id;
  }

  /** A card that windows show but that is not stored: after a reload it would offer its buttons again. */
  function showCard(body: StreamFrameBody): void {
    endBlock();
    writer.send(randomUUID(), body);
  }

  /** Leaves nothing that looks as if it were still at work. */
  function endOpenRows(isCutOff: boolean): void {
    endBlock();
    endWaiting();
    for (const { toolCallId, _meta } of openCalls.values()) {
      // What an agent leaves open at the end of its own accord goes on in the background.
      const isCancelled = isCutOff || isKestrix;
      recordCall(
        {
          toolCallId,
          status: isCancelled ? 'failed' : 'completed',
          _meta: { kestrix: { ...readToolCallMeta(_meta), isCancelled } },
        },
        { isCancelled },
      );
    }
  }

  function finish(tokens: StreamPayloads['finish'], isStopped: boolean): void {
    endOpenRows(isStopped);
    writer.send(lastTextId ?? turnId, { type: 'finish', data: tokens });
  }

  function fail(error: TipErrorInfo): void {
    endOpenRows(true);
    const id = errorRowId(turnId);
    put({ id, type: 'tips', content: toErrorTip(error) });
    writer.send(id, { type: 'error', data: error });
  }

  return {
    start: () => writer.send(turnId, { type: 'start', data: null }),
    record,
    recordCall,
    refuseCall,
    recordTerminal,
    addTip,
    showCard,
    endBlock,
    finish,
    fail,
    hasOutput: () => hasOutput,
    listOpenCalls: () => [...openCalls.values()],
  };
}

function describeRetry(detail: string, { episodeId, attempts, elapsedMs }: Retry): Partial<TipsMessageContent> {
  const params = { detail, attempts, elapsed: `${Math.round(elapsedMs / 1_000)}s` };
  return { code: RETRYING, params, supersedes_key: episodeId };
}
