import { isUnattendedMode } from '../../../common/agent-modes.ts';
import type { SideQuestionAnswer } from '../../../common/records/conversation.ts';
import {
  capabilitiesOf,
  closeSession,
  createSessionOptions,
  duringStart,
  type OptionCategory,
  type SessionOptions,
} from '../../base/acp/service.ts';
import { allowTime, startPatience, untilAborted } from '../../base/waiting.ts';
import type { AgentSession } from './agent/session.ts';

const ANSWER_LIMIT_MS = 120_000;
const MAX_ANSWER_LENGTH = 256 * 1024;
const CANCEL_LIMIT_MS = 1_000;
const READ_ONLY_MODE = 'read-only';
const INSTRUCTION = 'Answer this side question briefly from what you know of the conversation. Use no tools.';

/** Asks a copy of the session, so that neither the running turn nor the history notices. */
export async function askOnTheSide(
  { id, connection, folder, mcpServers, options }: AgentSession,
  { question, signal }: { question: string; signal: AbortSignal },
): Promise<SideQuestionAnswer> {
  if (!capabilitiesOf(connection).canFork) return { status: 'unsupported' };
  const { agent } = connection;
  // Providers read from their cache only what begins with the same bytes, tools included. So the copy keeps its tools, and
  // is stopped at its first call.
  const forking = agent.request('session/fork', { sessionId: id, ...folder, mcpServers });
  const opened = await duringStart(forking, signal);
  const { sessionId } = opened;

  const wantsTools = new AbortController();
  let answer = '';
  const detach = connection.attach(sessionId, {
    update(update) {
      // Codex tells in the same way that an MCP server did not start.
      if (update.sessionUpdate === 'tool_call' && update.status !== 'failed') wantsTools.abort();
      if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return;
      if (answer.length < MAX_ANSWER_LENGTH) answer += update.content.text;
    },
    async requestPermission() {
      wantsTools.abort();
      return { outcome: { outcome: 'cancelled' } };
    },
    elicit: async () => ({ action: 'cancel' }),
  });

  const limit = new AbortController();
  using _patience = startPatience(ANSWER_LIMIT_MS, () => limit.abort());
  const giveUp = AbortSignal.any([signal, wantsTools.signal, limit.signal]);
  try {
    await untilAborted(takeOver(options, createSessionOptions(agent, sessionId, opened)), giveUp);
    const prompt = [INSTRUCTION, question].map((text) => ({ type: 'text' as const, text }));
    await untilAborted(agent.request('session/prompt', { sessionId, prompt }), giveUp);
    return answer.trim() === '' ? { status: 'noAnswer' } : { status: 'ok', answer: answer.trim() };
  } catch (error) {
    if (!giveUp.aborted) throw error;
    await allowTime(agent.notify('session/cancel', { sessionId }), CANCEL_LIMIT_MS);
    return { status: wantsTools.signal.aborted ? 'toolsRequired' : 'noAnswer' };
  } finally {
    detach();
    await closeSession(connection, sessionId, { forget: true });
  }
}

/** A copy begins with the agent's own defaults, and a cache belongs to one model. */
async function takeOver(chosen: SessionOptions, copied: SessionOptions): Promise<void> {
  const chosenValue = (category: OptionCategory) => chosen.ofCategory(category)?.current_value;
  // Codex would run a quick command before it is stopped. Where nothing is asked, another mode would change its tools.
  const asksNever = isUnattendedMode(chosenValue('mode') ?? '');
  const canOnlyRead = copied.ofCategory('mode')?.options.some(({ value }) => value === READ_ONLY_MODE);
  // The model goes before the thought level, because it decides which there are.
  const wishes: [OptionCategory, string | undefined][] = [
    ['model', chosenValue('model')],
    ['thought_level', chosenValue('thought_level')],
    ['mode', canOnlyRead ? (asksNever ? chosenValue('mode') : READ_ONLY_MODE) : undefined],
  ];
  for (const [category, value] of wishes) {
    const option = copied.ofCategory(category);
    if (option && value !== undefined && option.current_value !== value) await copied.set(option.id, value);
  }
}
