import { useEffect, useState } from 'react';
import { reducedMotion } from '../../../base/platform/media-query.ts';

const START_DELAY_MS = 300;
const LETTER_MS = 80;

/** Types the text out. Empty before it starts, and for those who ask for less movement. */
export function useTypewriterPlaceholder(text: string): string {
  const [typed, setTyped] = useState('');
  useEffect(() => {
    setTyped('');
    if (reducedMotion.get()) return;
    const letters = [...text];
    let timer = setTimeout(() => type(0), START_DELAY_MS);
    function type(count: number): void {
      setTyped(count < letters.length ? `${letters.slice(0, count).join('')}|` : text);
      if (count < letters.length) timer = setTimeout(() => type(count + 1), LETTER_MS);
    }
    return () => clearTimeout(timer);
  }, [text]);
  return typed;
}
