/*
 * Reads from a stored conversation which backend, agent and assistant it belongs to. The facts lie
 * in several optional fields of `extra`, so the readers pass their candidates to `nonBlank` in
 * order of preference and the first one left wins.
 */
import type { Conversation } from '../../../common/records/conversation.ts';

type WithExtra = Pick<Conversation, 'extra'>;

export function getConversationBackend(
  conversation: Pick<Conversation, 'type' | 'assistant' | 'extra'> | null | undefined,
  explicitBackend?: string,
): string | undefined {
  const [named] = nonBlank(explicitBackend, conversation?.assistant?.backend);
  if (named || !conversation) return named;
  const { type, extra } = conversation;
  // The type `acp` names no backend, so the result may be undefined; other types can stand for
  // themselves.
  if (type === 'acp') return extra.backend;
  return (type === 'openclaw-gateway' && extra.backend) || type;
}

export function getAssistantIdsFromExtra({ extra }: WithExtra): string[] {
  return nonBlank(extra.assistant_id, extra.preset_assistant_id);
}

export function getCustomAgentIdsFromExtra({ extra }: WithExtra): string[] {
  return nonBlank(extra.custom_agent_id);
}

export function isAssistantConversation(conversation: WithExtra): boolean {
  return getAssistantIdsFromExtra(conversation).length > 0;
}

export function getConversationAgentId({ extra }: WithExtra): string | undefined {
  return nonBlank(extra.agent_id, extra.custom_agent_id)[0];
}

/** Without a stored name, the backend's in title case. */
export function getConversationAgentName({ extra }: WithExtra): string | undefined {
  // `my-agent_x` becomes `My Agent X`.
  const words = extra.backend?.match(/[^-_\s]+/g)?.map((word) => word.charAt(0).toUpperCase() + word.slice(1));
  return nonBlank(extra.agent_name, words?.join(' '))[0];
}

/** The rules and skills that a conversation of a former installation carries in place of an assistant. */
export function getConversationPresetPayload({ extra }: WithExtra) {
  const [rules = ''] = nonBlank(extra.preset_context, extra.preset_rules);
  // Blank skills are dropped, but the others keep their outer spaces, so whoever compares them
  // must trim.
  const enabled_skills = extra.enabled_skills?.filter((skill) => skill.trim()) ?? [];
  return { rules, enabled_skills, hasPayload: rules !== '' || enabled_skills.length > 0 };
}

/**
 * Trims, then drops blanks and duplicates in the given order: `' a'`, `''`, `'a'` give `['a']`.
 */
function nonBlank(...texts: (string | undefined)[]): string[] {
  return [...new Set(texts.flatMap((text) => text?.trim() || []))];
}
