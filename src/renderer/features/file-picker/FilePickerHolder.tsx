import { type ReactNode, useEffect, useState } from 'react';
import { registerWebShowOpenHandler } from '../../../common/api/desktop.ts';
import { authStore, hasSessionLapsed } from '../../base/auth/session.ts';
import { useStore } from '../../base/react/store.ts';
import { generateId } from '../../base/values/id.ts';

/** Answers `showOpen` where there is no native dialog: in a browser, and on a desktop that has none. */
export function FilePickerHolder(): ReactNode {
  const [pickers, setPickers] = useState<ReactNode[]>([]);

  useEffect(() => {
    registerWebShowOpenHandler(async (options) => {
      const { WebFsPicker } = await import('./dialog/WebFsPicker.tsx');
      const result = Promise.withResolvers<string[] | undefined>();
      const picker = <WebFsPicker key={generateId()} options={options} onDone={result.resolve} />;
      setPickers((open) => [...open, picker]);
      const paths = await result.promise;
      setPickers((open) => open.filter((other) => other !== picker));
      return paths;
    });
  }, []);

  // Above the login they would be for others.
  return !useStore(authStore, hasSessionLapsed) && pickers;
}
