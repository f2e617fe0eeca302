/*
 * Chooses between the desktop page and the framed page for an HTML document, and hands either one
 * the text after it has passed through the typing and pacing hooks.
 */
import { useMemo } from 'react';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { hasRelativeAssets } from './assets/inline.ts';
import { DesktopPage } from './page/DesktopPage.tsx';
import { FramedPage } from './page/FramedPage.tsx';
import type { HTMLRendererProps } from './page/props.ts';
import { useTypingText } from './page/typing-text.ts';
import { usePaced } from './page/use-paced.ts';

const CHARACTERS_A_SECOND = 40;

/** An HTML document as a running page. It fills its parent, a column. */
export function HTMLRenderer(props: HTMLRendererProps) {
  const { content, file_path, isDirty } = props;
  const isDesktop = isDesktopApp();
  const isFromDisk = isDesktop && Boolean(file_path) && !isDirty;
  // Typing is off for an unedited file on the desktop and for content with relative assets. The
  // search through the content is skipped in the first case and otherwise repeated only when an
  // input changes.
  const enabled = useMemo(() => !isFromDisk && !hasRelativeAssets(content), [isFromDisk, content]);
  const text = usePaced(useTypingText({ content, enabled, speed: CHARACTERS_A_SECOND }).displayedContent);
  return isDesktop ? <DesktopPage {...props} text={text} /> : <FramedPage {...props} text={text} />;
}
