import { type ComponentProps, createContext, use, useEffect, useState } from 'react';
import type { ExtraProps } from 'react-markdown';
import { useCachedLoader } from '../cached-loader.ts';
import { type DocumentPlace, planImageLoad } from './image-source.ts';

export const DocumentPlaceContext = createContext<DocumentPlace>({});

/** A picture that the backend can't get is left to the browser, by the address as it was written. */
export function MarkdownPreviewImage({ node: _node, src, alt = '', ...props }: ComponentProps<'img'> & ExtraProps) {
  const place = use(DocumentPlaceContext);
  const loadOnce = useCachedLoader<string | null>();
  const [resolved, setResolved] = useState<string>();

  useEffect(() => {
    const plan = src ? planImageLoad(src, place) : undefined;
    if (!plan) return setResolved(src);
    let isWanted = true;
    void loadOnce(plan.key, plan.load)
      .catch((error: unknown) => console.error(`[MarkdownPreview] Failed to ${plan.kind} image:`, src, plan.key, error))
      .then((data) => isWanted && setResolved(data || src));
    return () => {
      isWanted = false;
    };
  }, [src, place, loadOnce]);

  return resolved ? (
    <img {...props} src={resolved} alt={alt} referrerPolicy="no-referrer" crossOrigin="anonymous" />
  ) : (
    alt
  );
}
