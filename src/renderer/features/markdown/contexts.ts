import { createContext, use, useLayoutEffect } from 'react';

/** True while the text is still arriving, so that nothing half-written is exported. */
export const MarkdownStreamingContext = createContext(false);

/** Tells whether the view around the text is held at its bottom. */
export const ReadingAtEndContext = createContext<() => boolean>(() => false);

/** Registers a table or an image, and returns what ends the registration. */
export const WideContentContext = createContext<(() => () => void) | undefined>(undefined);

export function useRegisterWideContent(): void {
  const register = use(WideContentContext);
  useLayoutEffect(() => register?.(), [register]);
}
