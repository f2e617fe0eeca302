/*
 * Gives a picture its copy and save buttons, the first only where the platform can copy images.
 */
import { Copy, Download } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { canCopyImages, copyImageToClipboard } from '../../../base/platform/image-export.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { saveMediaAs } from '../../../state/media/save.ts';

export function ImageActions({ src, source, downloadLabel }: { src: string; source?: string; downloadLabel?: string }) {
  const { t } = useTranslation();
  // Keeps the copy button busy until the attempt has ended.
  const [isCopying, setCopying] = useState(false);

  function copy(): void {
    setCopying(true);
    // Both outcomes are handled before `finally`, so the button is released after a failure too.
    void copyImageToClipboard(src)
      .then(
        () => toast.success(t('common.copySuccess')),
        () => toast.error(t('common.copyFailed')),
      )
      .finally(() => setCopying(false));
  }

  // Saving starts from `source` where there is one, while copying takes the address being shown.
  return (
    <>
      {canCopyImages() && (
        <IconButton icon={Copy} size="small" label={t('messages.copyImage')} isBusy={isCopying} onClick={copy} />
      )}
      <IconButton
        icon={Download}
        size="small"
        label={downloadLabel ?? t('settings.media.saveAs')}
        onClick={() => saveMediaAs(source ?? src)}
      />
    </>
  );
}
