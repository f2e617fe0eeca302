import { type ComponentProps, type PropsWithChildren, type SyntheticEvent, useState } from 'react';
import { Image } from '../../../base/kit/index.ts';
import { VIEWER_OPTIONS } from '../../../base/widgets/viewer-actions.tsx';
import styles from './overlays.module.css';

const PICTURE = '.ant-image';

/** Every `Image` of the kit inside opens in one viewer, which leafs through them. */
export function ImageViewerGroup({ children }: PropsWithChildren) {
  const [pictures, setPictures] = useState<ComponentProps<typeof Image.PreviewGroup>['items']>();

  /** The viewer gets a list of its own: a growing reply pushes the row of the picture away while it is looked at. */
  function notePictures({ target, currentTarget }: SyntheticEvent): void {
    if (!(target instanceof Element && target.closest(PICTURE))) return;
    const images = currentTarget.querySelectorAll<HTMLImageElement>(`${PICTURE} img`);
    const wholeOf = (image: HTMLImageElement) => image.closest<HTMLElement>(PICTURE)?.dataset.whole;
    setPictures(
      Array.from(images, (image) => ({
        src: wholeOf(image) ?? image.getAttribute('src') ?? '',
        alt: image.alt,
        referrerPolicy: 'no-referrer',
      })),
    );
  }

  return (
    <Image.PreviewGroup preview={VIEWER_OPTIONS} items={pictures}>
      <div className={styles.viewerGroup} onFocusCapture={notePictures} onPointerDownCapture={notePictures}>
        {children}
      </div>
    </Image.PreviewGroup>
  );
}
