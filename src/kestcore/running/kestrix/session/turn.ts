import type { ContentBlock, PromptResponse, SessionUpdate, StopReason, Usage } from '@agentclientprotocol/sdk/unstable';
import { jsonSchema, type LanguageModelUsage, type ModelMessage, type ToolSet } from 'ai';
import { noticeMeta } from '../../../base/acp/kestrix-contract.ts';
import { type Answer, connectModel } from '../model/ask.ts';
import { ModelError } from '../model/failure.ts';
import type { Tool, ToolContext } from '../tools/tool.ts';
import { locate } from '../tools/workspace.ts';
import { askWithinContext } from './context-limit.ts';
import { attachedPaths, hasImages, historyOf, toToolMessage, toUserMessage } from './history.ts';
import { instructionsFor } from './instructions.ts';
import { blindEntryFor, seesImages, thoughtLevelOf } from './options.ts';
import { grantToRead } from './permissions.ts';
import { runToolCall } from './tool-call.ts';
import type { Turn } from './turn-parts.ts';

// A model that calls tools in a circle would otherwise spend the user's money without end.
const MAX_MODEL_REQUESTS = 200;
/** Nobody watches a task or a team, and an hour's work should not end with a provider's bad minute. */
const PATIENCE_MS = 5 * 60_000;
const ALIVE_INTERVAL_MS = 1_000;

/** Without this note, the model would do what was withdrawn together with what is asked next. */
const STOPPED_NOTE = '[This was stopped here. Go on with it only if the user asks for it]';

const SHORTENED_NOTICE: SessionUpdate = {
  sessionUpdate: 'notice',
  severity: 'warning',
  title: 'The model does not get all of the older parts of this conversation.',
  _meta: noticeMeta('CONTEXT_SHORTENED'),
};

const BLIND_NOTICE: SessionUpdate = {
  sessionUpdate: 'notice',
  severity: 'warning',
  title: 'This model takes no images and answers without them. Choose another one if it should see them.',
  _meta: noticeMeta('MODEL_TAKES_NO_IMAGES'),
};

/** Asks the model and runs the tools it calls until it has nothing more to do. Throws `ModelError`. */
export async function runTurn(prompt: readonly ContentBlock[], turn: Turn): Promise<PromptResponse> {
  const { journal, workspace, model, signal, tell } = turn;
  const remember = (message: ModelMessage) => journal.append({ type: 'message', message });
  const ask = connectModel(model);
  // The instructions hold the date. A change in the middle of a turn would cost the provider's cache and the model's
  // thoughts.
  const instructions = instructionsFor(workspace, turn.rules);
  await using turnEnd = new AsyncDisposableStack();
  const context: ToolContext = {
    workspace,
    projectFolders: turn.projectFolders,
    seenFiles: turn.seenFiles,
    signal,
    turnEnd,
    background: turn.background,
    showPlan: (entries) => tell({ sessionUpdate: 'plan', entries }),
  };
  let usage: Usage | undefined;
  let hasWarned = false;
  /** What the user has read of an answer that is not in the history yet. */
  let said = '';

  let aliveMs = performance.now();
  /** Whoever waits for the turn would else take long thoughts, or a file that the model is writing, for silence. */
  async function tellAlive(): Promise<void> {
    if (performance.now() - aliveMs < ALIVE_INTERVAL_MS) return;
    aliveMs = performance.now();
    await tell({ sessionUpdate: 'session_info_update' });
  }

  async function askModel(messages: ModelMessage[]): Promise<Answer> {
    const isSeeing = seesImages(journal.entries, model);
    try {
      return await ask({
        instructions,
        messages: historyOf(messages, isSeeing),
        tools: describeTools(turn.getTools()),
        thoughtLevel: thoughtLevelOf(journal.entries, model),
        patienceMs: PATIENCE_MS,
        signal,
        onPiece(kind, text) {
          aliveMs = performance.now();
          if (kind === 'text') said += text;
          const sessionUpdate = kind === 'text' ? 'agent_message_chunk' : 'agent_thought_chunk';
          return tell({ sessionUpdate, content: { type: 'text', text } });
        },
        onProgress: tellAlive,
        // The conversation may have been given another model meanwhile, which answers from the next turn on.
        onRetry: (reason, kestrix) =>
          tell({
            sessionUpdate: 'notice',
            severity: 'warning',
            title: `${model.name}: ${reason}`,
            _meta: { kestrix },
          }),
      });
    } catch (error) {
      if (
        error instanceof ModelError &&
        error.isBlind &&
        model.imageInput === 'auto' &&
        isSeeing &&
        messages.some(hasImages)
      ) {
        journal.append(blindEntryFor(model));
        await tell(BLIND_NOTICE);
        return askModel(messages);
      }
      throw error;
    }
  }

  async function warnOfShortening(): Promise<void> {
    if (!hasWarned) await tell(SHORTENED_NOTICE);
    hasWarned = true;
  }

  async function work(): Promise<StopReason> {
    for (let count = 0; count < MAX_MODEL_REQUESTS; count += 1) {
      const answer = await askWithinContext(journal, model, askModel, warnOfShortening);
      answer.messages.forEach(remember);
      said = '';
      if (answer.usage.totalTokens) {
        usage = addUsage(usage, answer.usage);
        journal.append({ type: 'size', tokens: answer.usage.totalTokens });
        await tell({ sessionUpdate: 'usage_update', used: answer.usage.totalTokens, size: model.contextLimit ?? 0 });
      }
      if (answer.calls.length === 0) return stopReasonOf(answer);
      for (const call of answer.calls) {
        signal.throwIfAborted();
        remember(toToolMessage(call, await runToolCall(call, turn, context)));
      }
    }
    return 'max_turn_requests';
  }

  journal.append({ type: 'turn', turnId: turn.turnId }, { type: 'message', message: toUserMessage(prompt) });
  for (const attached of attachedPaths(prompt)) {
    journal.append({ type: 'grant', grant: grantToRead((await locate(workspace, attached)).place.path) });
  }
  void journal.flush();
  if (prompt.some(({ type }) => type === 'image') && !seesImages(journal.entries, model)) await tell(BLIND_NOTICE);
  try {
    return { stopReason: await work(), usage };
  } catch (error) {
    // The user may well refer to what was said.
    const last = signal.aborted ? `${said}\n\n${STOPPED_NOTE}` : said;
    if (last.trim()) remember({ role: 'assistant', content: last.trim() });
    if (signal.aborted) return { stopReason: 'cancelled', usage };
    throw error;
  } finally {
    await journal.flush();
  }
}

function stopReasonOf({ finishReason }: Answer): StopReason {
  if (finishReason === 'length') return 'max_tokens';
  return finishReason === 'content-filter' ? 'refusal' : 'end_turn';
}

function describeTools(tools: readonly Tool[]): ToolSet {
  return Object.fromEntries(
    tools.map(({ name, description, inputSchema }) => [name, { description, inputSchema: jsonSchema(inputSchema) }]),
  );
}

function addUsage(sum: Usage | undefined, more: LanguageModelUsage): Usage {
  const add = (a: number | null | undefined, b: number | undefined) => (a ?? 0) + (b ?? 0);
  return {
    totalTokens: add(sum?.totalTokens, more.totalTokens),
    inputTokens: add(sum?.inputTokens, more.inputTokens),
    outputTokens: add(sum?.outputTokens, more.outputTokens),
    thoughtTokens: add(sum?.thoughtTokens, more.outputTokenDetails.reasoningTokens),
    cachedReadTokens: add(sum?.cachedReadTokens, more.inputTokenDetails.cacheReadTokens),
    cachedWriteTokens: add(sum?.cachedWriteTokens, more.inputTokenDetails.cacheWriteTokens),
  };
}
