import { RotateCcw, RotateCw, Scan, ZoomIn, ZoomOut } from 'lucide-react';
import type { PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { Image } from '../../kit/index.ts';
import { IconButton } from '../../widgets/IconButton.tsx';
import styles from './overlays.module.css';

const ACTIONS = [
  { name: 'onZoomIn', icon: ZoomIn, labelKey: 'preview.zoomIn' },
  { name: 'onZoomOut', icon: ZoomOut, labelKey: 'preview.zoomOut' },
  { name: 'onReset', icon: Scan, labelKey: 'preview.zoomReset' },
  { name: 'onRotateLeft', icon: RotateCcw, labelKey: 'preview.rotateLeft' },
  { name: 'onRotateRight', icon: RotateCw, labelKey: 'preview.rotateRight' },
] as const;

type Actions = Record<(typeof ACTIONS)[number]['name'], () => void>;

const PREVIEW = {
  actionsRender: (_stock: unknown, { actions }: { actions: Actions }) => <ViewerActions actions={actions} />,
};

/** Every `Image` of the kit inside opens in one viewer, which leafs through them. */
export function ImageViewerGroup({ children }: PropsWithChildren) {
  return <Image.PreviewGroup preview={PREVIEW}>{children}</Image.PreviewGroup>;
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
