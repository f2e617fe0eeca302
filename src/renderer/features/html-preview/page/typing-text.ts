import { useEffect, useState } from 'react';

const LONGEST_REVEAL = 1_000;

/** Text that has grown a little appears character by character, at `speed` a second; any other change shows at once. */
export function useTypingText({
  content,
  enabled = true,
  speed = 50,
}: {
  content: string;
  enabled?: boolean;
  speed?: number;
}) {
  const [typed, setTyped] = useState(content);
  const isAnimating = enabled && isRevealed(typed, content);
  if (!isAnimating && typed !== content) setTyped(content);

  useEffect(() => {
    if (!isAnimating) return;
    let steppedAt = performance.now();
    let frame = requestAnimationFrame(function step(now) {
      const count = Math.floor(((now - steppedAt) * speed) / 1000);
      if (count > 0) {
        steppedAt += (count * 1000) / speed;
        setTyped((shown) => content.slice(0, shown.length + count));
      }
      frame = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(frame);
  }, [isAnimating, content, speed]);

  return { displayedContent: isAnimating ? typed : content, isAnimating };
}

function isRevealed(shown: string, content: string): boolean {
  const growth = content.length - shown.length;
  return shown !== '' && growth > 0 && growth <= LONGEST_REVEAL;
}
