/*
 * Shows a skill's icon when it has an https address, and otherwise, or once that image has failed,
 * a letter on a tone worked out from the name.
 */
import { useState } from 'react';
import { LetterAvatar } from './LetterAvatar.tsx';
import styles from './parts.module.css';

export function MarketAvatar({ name, iconUrl }: { name: string; iconUrl?: string }) {
  // Keeps the address and not a mere flag, so that a changed icon gets a try of its own.
  const [failedUrl, setFailedUrl] = useState<string>();
  if (iconUrl?.startsWith('https://') && iconUrl !== failedUrl) {
    return (
      <img
        className={styles.avatar}
        src={iconUrl}
        alt=""
        loading="lazy"
        referrerPolicy="no-referrer"
        onError={() => setFailedUrl(iconUrl)}
      />
    );
  }
  return <LetterAvatar name={name} tone={[...name].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 6} />;
}
