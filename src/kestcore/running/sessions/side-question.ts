import type { ForkSessionRequest } from '@agentclientprotocol/sdk/unstable';
import type { SideQuestionAnswer } from '../../../common/records/conversation.ts';
import { capabilitiesOf, closeSession, duringStart } from '../../base/acp/service.ts';
import { allowTime, startPatience, untilAborted } from '../../base/waiting.ts';
import type { AgentSession } from './agent/session.ts';

const ANSWER_LIMIT_MS = 120_000;
const MAX_ANSWER_LENGTH = 256 * 1024;
const CANCEL_LIMIT_MS = 1_000;
const INSTRUCTION = 'Answer this side question briefly from what you know of the conversation. Use no tools.';

/** Asks a copy of the session, so that neither the running turn nor the history notices. */
export async function askOnTheSide(
  { id, connection, folder }: AgentSession,
  { question, signal }: { question: string; signal: AbortSignal },
): Promise<SideQuestionAnswer> {
  if (!capabilitiesOf(connection).canFork) return { status: 'unsupported' };
  const { agent } = connection;
  // The protocol cannot take an agent's tools away; Claude's adapter can, and others are stopped at their first call.
  const copy: ForkSessionRequest = {
    sessionId: id,
    cwd: folder.cwd,
    mcpServers: [],
    _meta: { claudeCode: { options: { ...folder._meta?.claudeCode.options, tools: [] } } },
  };
  const { sessionId } = await duringStart(agent.request('session/fork', copy), signal);

  const wantsTools = new AbortController();
  let answer = '';
  const detach = connection.attach(sessionId, {
    update(update) {
      if (update.sessionUpdate === 'tool_call') wantsTools.abort();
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
