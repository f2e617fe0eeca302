import type { KeyboardEvent } from 'react';
import { touchScreen } from '../platform/media-query.ts';
import { isMobileViewport } from './viewport.ts';

/** The only Enter key of a phone breaks the line, and a message leaves by its button. */
export const hasSendKey = () => !(touchScreen.get() && isMobileViewport());

export function isSendKey({ key, shiftKey }: KeyboardEvent): boolean {
  return key === 'Enter' && !shiftKey && hasSendKey();
}
