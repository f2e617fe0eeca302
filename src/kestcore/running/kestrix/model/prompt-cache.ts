import type { ModelMessage, SystemModelMessage } from 'ai';
import type { ModelChoice } from '../../../base/acp/kestrix-contract.ts';

const MARK = {
  anthropic: { cacheControl: { type: 'ephemeral' } },
  openaiCompatible: { cache_control: { type: 'ephemeral' } },
};

/**
 * Other providers find by themselves what they have had before. Claude keeps what ends at a mark, and looks for it only
 * some twenty parts before the next one: too near for a step of many calls, so where the last request ended is marked too.
 */
export function markForCache({ protocol, name }: ModelChoice, instructions: string, messages: readonly ModelMessage[]) {
  const system: SystemModelMessage = { role: 'system', content: instructions };
  const hasMarks = protocol === 'anthropic' || (protocol === 'openai-compatible' && /claude/i.test(name));
  if (!hasMarks) return { instructions: system, messages: [...messages] };
  const marked = [messages.length - 1, messages.findLastIndex(({ role }) => role === 'assistant') - 1];
  return {
    instructions: { ...system, providerOptions: MARK },
    messages: messages.map((message, index) => (marked.includes(index) ? withMark(message) : message)),
  };
}

function withMark(message: ModelMessage): ModelMessage {
  if (message.role === 'user') {
    const { content } = message;
    const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
    return { ...message, content: markLast(parts) };
  }
  return message.role === 'tool' ? { ...message, content: markLast(message.content) } : message;
}

function markLast<Part>(parts: readonly Part[]): Part[] {
  return parts.map((part, index) => (index === parts.length - 1 ? { ...part, providerOptions: MARK } : part));
}
