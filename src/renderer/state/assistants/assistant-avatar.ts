/*
 * Tells image avatars from emoji, with a stricter emoji test than `classifyAvatarValue`.
 */
import { classifyAvatarValue } from '../agents/avatar.ts';

const EMOJI = String.raw`(?:\p{Emoji_Presentation}\p{Emoji_Modifier}?\uFE0F?|\p{Emoji}\uFE0F)`;
const JOINED_EMOJI = new RegExp(String.raw`^${EMOJI}(?:\u200D${EMOJI})*$|^\p{Regional_Indicator}{2}$`, 'u');

export function resolveAssistantAvatarImage(avatar: string | undefined): string | undefined {
  const value = classifyAvatarValue(avatar);
  return value.kind === 'image' ? value.value : undefined;
}

export function isEmojiAvatar(text: string): boolean {
  return JOINED_EMOJI.test(text);
}
