/*
 * Draws an assistant's avatar in a box of `size` pixels. The image is used when the text resolves
 * to one; the fallback handed along is the emoji itself or else a generic icon. The box is hidden
 * from assistive technology, so it conveys no name there.
 */
import { clsx } from 'clsx';
import { Bot } from 'lucide-react';
import { CurrentColorImage } from '../../base/widgets/CurrentColorImage.tsx';
import styles from './AssistantAvatar.module.css';
import { isEmojiAvatar, resolveAssistantAvatarImage } from './assistant-avatar.ts';

interface AssistantAvatarProps {
  assistant: { avatar?: string };
  imageFit?: 'cover' | 'contain';
  /** "bare" has no ground of its own and fills its box, for the inside of a pill or row. */
  shape?: 'square' | 'circle' | 'bare';
  size?: number;
}

export function AssistantAvatar({ assistant, imageFit = 'cover', shape = 'square', size = 32 }: AssistantAvatarProps) {
  const avatar = assistant.avatar?.trim() ?? '';
  // Shares of `size`, rounded down: at 32 a square holds an emoji of 19 and an icon of 16, a bare
  // one 25 and 28.
  const [emojiShare, iconShare] = shape === 'bare' ? [0.8, 0.9] : [0.6, 0.5];
  return (
    <span
      className={clsx(styles.avatar, styles[shape])}
      style={{ inlineSize: size, blockSize: size, fontSize: Math.floor(size * emojiShare) }}
      aria-hidden
    >
      <CurrentColorImage
        src={resolveAssistantAvatarImage(avatar)}
        style={{ inlineSize: size, blockSize: size, objectFit: imageFit }}
        fallback={isEmojiAvatar(avatar) ? avatar : <Bot size={Math.floor(size * iconShare)} />}
      />
    </span>
  );
}
