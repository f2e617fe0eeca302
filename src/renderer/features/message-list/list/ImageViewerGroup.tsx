import { RotateCcw, RotateCw, Scan, ZoomIn, ZoomOut } from 'lucide-react';
import { type ComponentProps, type FocusEvent, type PropsWithChildren, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Image } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './overlays.module.css';

const ACTIONS = [
  { name: 'onZoomIn', icon: ZoomIn, labelKey: 'preview.zoomIn' },
  { name: 'onZoomOut', icon: ZoomOut, labelKey: 'preview.zoomOut' },
  { name: 'onReset', icon: Scan, labelKey: 'preview.zoomReset' },
  { name: 'onRotateLeft', icon: RotateCcw, labelKey: 'preview.rotateLeft' },
  { name: 'onRotateRight', icon: RotateCw, labelKey: 'preview.rotateRight' },
] as const;

type Actions = Record<(typeof ACTIONS)[number]['name'], () => void>;

const PICTURE = '.ant-image';

const PREVIEW = {
  actionsRender: (_stock: unknown, { actions }: { actions: Actions }) => <ViewerActions actions={actions} />,
};

/** Every `Image` of the kit inside opens in one viewer, which leafs through them. */
export function ImageViewerGroup({ children }: PropsWithChildren) {
  const [pictures, setPictures] = useState<ComponentProps<typeof Image.PreviewGroup>['items']>();

  /** The viewer gets a list of its own: a growing reply pushes the row of the picture away while it is looked at. */
  function notePictures({ target, currentTarget }: FocusEvent): void {
    if (!target.closest(PICTURE)) return;
    const images = currentTarget.querySelectorAll<HTMLImageElement>(`${PICTURE} img`);
    setPictures(
      Array.from(images, (image) => ({
        src: image.getAttribute('src') ?? '',
        alt: image.alt,
        referrerPolicy: 'no-referrer',
      })),
    );
  }

  return (
    <Image.PreviewGroup preview={PREVIEW} items={pictures}>
      <div className={styles.viewerGroup} onFocusCapture={notePictures}>
        {children}
      </div>
    </Image.PreviewGroup>
  );
}

function ViewerActions({ actions }: { actions: Actions }) {
  const { t } = useTranslation();
  return (
    <div className={styles.viewerActions}>
      {ACTIONS.map(({ name, icon, labelKey }) => (
        <IconButton key={name} icon={icon} size="bar" label={t(labelKey)} onClick={() => actions[name]()} />
      ))}
    </div>
  );
}
