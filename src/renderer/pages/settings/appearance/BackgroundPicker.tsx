/*
 * Lets the user choose, preview and remove a background picture, which is handed on as a data
 * address and not as a file. The picture and the busy flag belong to the parent; only the mark of
 * a failed reading is kept here. A chosen file is drawn onto a canvas at a limited size, encoded
 * and passed to onChange.
 */
import { ImagePlus } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Field } from '../../../base/forms/Field.tsx';
import { Button } from '../../../base/kit/index.ts';
import styles from './appearance.module.css';

const LONGEST_SIDE_PX = 1920;

interface BackgroundPickerProps {
  /** A data address. */
  picture: string | undefined;
  onChange(picture: string | undefined): void;
  /** While a chosen file is being read. */
  isBusy: boolean;
  onBusyChange(isBusy: boolean): void;
}

export function BackgroundPicker({ picture, onChange, isBusy, onBusyChange }: BackgroundPickerProps) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);
  const [hasFailed, setFailed] = useState(false);

  async function take(file: File | undefined): Promise<void> {
    // Without a file nothing changes: the picture and an earlier error both stay.
    if (!file) return;
    setFailed(false);
    onBusyChange(true);
    // A file that cannot be decoded ends in the second handler, so the busy flag is still cleared
    // below and the former picture stays.
    await shrinkPicture(file).then(onChange, () => setFailed(true));
    onBusyChange(false);
  }

  return (
    <Field
      label={`${t('settings.cssTheme.previewCover')} ${t('common.optional')}`}
      error={hasFailed ? t('messages.imageLoadFailed') : undefined}
    >
      {({ id }) => (
        <div className={styles.controls}>
          {picture && <img className={styles.thumbnail} src={picture} alt="" />}
          <Button icon={<ImagePlus size={16} />} loading={isBusy} onClick={() => input.current?.click()}>
            {t('common.browse')}
          </Button>
          {picture && <Button onClick={() => onChange(undefined)}>{t('common.remove')}</Button>}
          <input
            ref={input}
            id={id}
            type="file"
            accept=".png,.jpg,.jpeg,.gif,.webp,.bmp"
            hidden
            onChange={({ target }) => {
              void take(target.files?.[0]);
              // Choosing the same file again would be no change.
              target.value = '';
            }}
          />
        </div>
      )}
    </Field>
  );
}

/** Every window loads all themes at its start, so a photo of many megabytes cannot be kept as it is. */
async function shrinkPicture(file: File): Promise<string> {
  const bitmap = await createImageBitmap(file);
  // Capped at 1, so a small picture is not enlarged. 3840 x 2160 gives 0.5 and becomes 1920 x
  // 1080.
  const scale = Math.min(1, LONGEST_SIDE_PX / Math.max(bitmap.width, bitmap.height));
  // Rounding up keeps a very flat picture drawable: a height of 1 at a scale of 0.48 stays 1,
  // where rounding to the nearest would give 0.
  const [width, height] = [Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale)];
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')?.drawImage(bitmap, 0, 0, width, height);
  // Frees the decoded pixels at once instead of at some later garbage collection. It has to follow
  // the drawing.
  bitmap.close();
  // A browser that cannot encode WebP returns a PNG address here, for which the quality does not
  // count.
  return canvas.toDataURL('image/webp', 0.7);
}
