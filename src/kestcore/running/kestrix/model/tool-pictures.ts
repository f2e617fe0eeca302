import type { FilePart, ModelMessage } from 'ai';
import type { ModelChoice } from '../../../base/acp/kestrix-contract.ts';

const LEAD: ModelMessage = { role: 'assistant', content: '[The pictures of these results come next]' };

/**
 * OpenAI's older API takes pictures from the user alone, so there they follow the results of a step. Mistral wants an
 * answer in between.
 */
export function placeToolPictures({ protocol }: ModelChoice, messages: readonly ModelMessage[]): ModelMessage[] {
  if (protocol !== 'openai-compatible' && protocol !== 'openai-chat') return [...messages];
  const placed: ModelMessage[] = [];
  let pictures: FilePart[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role !== 'tool') {
      placed.push(message);
      continue;
    }
    const content = message.content.map((part) => {
      if (part.type !== 'tool-result' || part.output.type !== 'content') return part;
      const texts = part.output.value.flatMap((item) => (item.type === 'text' ? item.text : []));
      pictures.push(...part.output.value.filter((item) => item.type === 'file'));
      return { ...part, output: { type: 'text' as const, value: texts.join('\n') } };
    });
    placed.push({ ...message, content });
    if (pictures.length === 0 || messages[index + 1]?.role === 'tool') continue;
    placed.push(LEAD, { role: 'user', content: pictures });
    pictures = [];
  }
  return placed;
}
