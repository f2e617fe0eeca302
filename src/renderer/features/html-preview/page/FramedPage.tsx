import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { resolveLinkedPath } from '../../../state/files/document-addresses.ts';
import { useOpenFileInPreview } from '../../../state/preview-tabs/open-file.ts';
import { hasRelativeAssets, inlineWorkspaceAssets } from '../assets/inline.ts';
import { addFrameLinks, readFrameLink } from './frame-links.ts';
import styles from './page.module.css';
import type { HTMLRendererProps } from './props.ts';

/** In a browser. Without "allow-same-origin" the document has an origin of its own, and cannot reach this window. */
export function FramedPage({ text, ...props }: HTMLRendererProps & { text: string }) {
  const { file_path, workspace, reloadCount } = props;
  const { t } = useTranslation();
  const [inlined, setInlined] = useState<{ html: string; edition?: number }>();
  const frame = useRef<HTMLIFrameElement>(null);
  const openFile = useOpenFileInPreview(workspace);
  const path = hasRelativeAssets(text) ? file_path : undefined;

  const noteRead = useEffectEvent((file: string) => props.onFileRead?.(file));
  useEffect(() => {
    if (!path) return setInlined(undefined);
    let isWanted = true;
    void inlineWorkspaceAssets(text, path, workspace, (file) => noteRead(file))
      .catch((error: unknown) => {
        console.warn('[HTMLRenderer] Failed to inline resources:', error);
        return text;
      })
      .then((html) => isWanted && setInlined({ html, edition: reloadCount }));
    return () => {
      isWanted = false;
    };
  }, [text, path, workspace, reloadCount]);

  const hear = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    // Only a click may open something. Firefox can't tell before version 120.
    if (!file_path || source !== frame.current?.contentWindow || navigator.userActivation?.isActive === false) return;
    const neighbour = resolveLinkedPath(file_path, readFrameLink(data));
    if (neighbour) void openFile(neighbour);
  });
  useEffect(() => {
    const listener = (event: MessageEvent<unknown>) => hear(event);
    window.addEventListener('message', listener);
    return () => window.removeEventListener('message', listener);
  }, []);

  // Until a reload has its assets the page stays as it is, or its scripts would run once more with the old ones.
  const { html, edition } = (path && inlined) || { html: text, edition: reloadCount };
  return (
    <iframe
      ref={frame}
      // A frame whose text changes while it loads may stay blank, and each change would be a step in our history.
      key={`${edition}:${html}`}
      className={styles.frame}
      title={t('preview.browser.page')}
      sandbox="allow-scripts allow-forms allow-popups allow-modals allow-downloads"
      srcDoc={addFrameLinks(html)}
    />
  );
}
