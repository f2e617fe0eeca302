import { Copy, Download, RotateCcw, RotateCw, Scan, ZoomIn, ZoomOut } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Image } from '../../../base/kit/index.ts';
import { canCopyImages } from '../../../base/platform/image-export.ts';
import { type ViewerTool, ViewerTools } from '../../../base/widgets/ViewerTools.tsx';

interface ImageViewerProps {
  src: string;
  alt: string;
  onCopy(): void;
  onSave(): void;
  onClose(): void;
}

/** One picture over the whole window. */
export function ImageViewer({ src, alt, onCopy, onSave, onClose }: ImageViewerProps) {
  const { t } = useTranslation();
  const copyTool: ViewerTool = [Copy, t('messages.copyImage'), onCopy];
  return (
    <Image.PreviewGroup
      items={[{ src, alt, referrerPolicy: 'no-referrer' }]}
      preview={{
        open: true,
        onOpenChange: onClose,
        countRender: () => null,
        actionsRender: (_, { actions }) => (
          <ViewerTools
            onClose={onClose}
            tools={[
              [ZoomIn, t('preview.zoomIn'), actions.onZoomIn],
              [ZoomOut, t('preview.zoomOut'), actions.onZoomOut],
              [Scan, t('preview.zoomReset'), actions.onReset],
              [RotateCcw, t('preview.rotateLeft'), actions.onRotateLeft],
              [RotateCw, t('preview.rotateRight'), actions.onRotateRight],
              ...(canCopyImages() ? [copyTool] : []),
              [Download, t('settings.media.saveAs'), onSave],
            ]}
          />
        ),
      }}
    />
  );
}
