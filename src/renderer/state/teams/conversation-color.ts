import { type CSSProperties, createContext, use } from 'react';

/** Given by a team's page: the colour of the member whose conversation this is. */
export const ConversationColorProvider = createContext<((conversationId: string) => string) | null>(null);

export function useConversationColor(conversationId: string | undefined): string | undefined {
  const colorOfConversation = use(ConversationColorProvider);
  return conversationId ? colorOfConversation?.(conversationId) : undefined;
}

/** `--member-ink` is for text: the palette alone is too pale to be read. */
export function toMemberStyle(color: string | undefined): (CSSProperties & Record<`--${string}`, string>) | undefined {
  if (!color) return undefined;
  return { '--member-color': color, '--member-ink': `color-mix(in srgb, ${color} 62%, var(--text-primary))` };
}
