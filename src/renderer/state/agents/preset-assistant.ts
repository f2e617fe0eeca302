/*
 * Matches a conversation to an assistant through the rules and skills it carries. A name taken
 * from the rules is compared with each assistant's id and names; failing that, an equal skill set
 * decides, provided that exactly one assistant has it.
 */
import type { Assistant } from '../../../common/records/assistant.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { type AssistantDisplayInfo, type AssistantProfile, toAssistantDisplayInfo } from './assistant-identity.ts';
import { getConversationPresetPayload } from './conversation-agent.ts';

/**
 * Tried in this order, so a heading on any line wins over a bold name after "you are".
 */
const NAME_PATTERNS = [/^[ \t]*#[ \t]+(\S.*)$/m, /你是\s*\*\*([^*]+)\*\*/, /you are\s+\*\*([^*]+)\*\*/i];

/** Recognises the assistant of a conversation that stores no id: by the name in its rules, else by its skills. */
export function resolveAssistantFromPreset(
  conversation: Pick<Conversation, 'extra'>,
  language: string,
  assistants: readonly (AssistantProfile & Pick<Assistant, 'enabled_skills'>)[],
): AssistantDisplayInfo | undefined {
  const { rules, enabled_skills } = getConversationPresetPayload(conversation);
  const wanted = extractAssistantNameFromRules(rules);
  const named = assistants.find(({ id, name, name_i18n }) =>
    matchesAssistantName(wanted, [id, name, name_i18n?.['zh-CN'], name_i18n?.['en-US']]),
  );
  const alike = assistants.filter((assistant) => hasSameSkillSet(assistant.enabled_skills, enabled_skills));
  const found = named ?? (alike.length === 1 ? alike[0] : undefined);
  return found && toAssistantDisplayInfo(found, language);
}

function extractAssistantNameFromRules(rules: string): string {
  return NAME_PATTERNS.map((pattern) => pattern.exec(rules)?.[1]).find(Boolean) ?? '';
}

function matchesAssistantName(name: string, candidates: (string | undefined)[]): boolean {
  const wanted = normalizeAssistantNameText(name);
  // Without the check for an empty name, rules that name nobody would match an assistant that
  // lacks a translation.
  return wanted !== '' && candidates.some((candidate) => normalizeAssistantNameText(candidate ?? '') === wanted);
}

/**
 * Markup and case do not count: `*Writer*` becomes `writer`, and `my_agent` equals `My Agent`.
 */
function normalizeAssistantNameText(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/[*_`>#\s]+/g, ' ')
    .trim()
    .toLowerCase();
}

function hasSameSkillSet(a: readonly string[], b: readonly string[]): boolean {
  const toKey = (skills: readonly string[]) => JSON.stringify(skills.map((skill) => skill.trim()).sort());
  // An assistant without skills must not match a conversation without any.
  return a.length > 0 && toKey(a) === toKey(b);
}
