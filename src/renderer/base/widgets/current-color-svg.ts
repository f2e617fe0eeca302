import { useEffect } from 'react';
import { createStore, useStore } from '../react/store.ts';

/** By address, for the life of the window; `undefined` while the image is being fetched. */
const answers = createStore<ReadonlyMap<string, boolean | undefined>>(new Map());

export function isSvgImageSource(source: string | undefined): boolean {
  if (!source || /^(data|blob|file):/i.test(source)) return false;
  return /^[^?#]*\.svg([?#]|$)/i.test(source);
}

/** Whether the image is an SVG that is drawn in the text colour; nothing until that is known. */
export function useCurrentColorSvg(source: string | undefined): boolean | undefined {
  const address = isSvgImageSource(source) ? source : undefined;
  useEffect(() => {
    if (address && !answers.get().has(address)) void inspect(address);
  }, [address]);
  return useStore(answers, (known) => (address ? known.get(address) : false));
}

async function inspect(address: string): Promise<void> {
  const record = (answer: boolean | undefined) => answers.update((known) => new Map(known).set(address, answer));
  record(undefined);
  try {
    const response = await fetch(address);
    record(response.ok && (await response.text()).includes('currentColor'));
  } catch {
    // An image of another site cannot be read, but can still be shown as it is.
    record(false);
  }
}
