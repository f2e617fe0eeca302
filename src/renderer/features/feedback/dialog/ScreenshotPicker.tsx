/*
 * Shows the chosen pictures as removable thumbnails and, while there is room, a button that takes
 * more from a file dialog or a drop. The list belongs to the parent: each change is worked out
 * from the given items and passed to onChange, and comes back as new items.
 */
import { ImagePlus, X } from 'lucide-react';
import { type DragEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Image } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './dialog.module.css';
import { addPicked, FEEDBACK_MAX_SCREENSHOTS, FEEDBACK_SCREENSHOT_ACCEPT, type ScreenshotItem } from './screenshots.ts';

interface ScreenshotPickerProps {
  items: ScreenshotItem[];
  onChange(items: ScreenshotItem[]): void;
}

export function ScreenshotPicker({ items, onChange }: ScreenshotPickerProps) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);

  function drop(event: DragEvent): void {
    // Keeps the browser from opening the dropped file itself. The button cancels dragover as well,
    // without which it would get no drop event.
    event.preventDefault();
    onChange(addPicked(items, [...event.dataTransfer.files]));
  }

  return (
    <ul className={styles.pictures}>
      {items.map((item) => (
        <Picture key={item.uid} file={item.file} onRemove={() => onChange(items.filter((other) => other !== item))} />
      ))}
      {items.length < FEEDBACK_MAX_SCREENSHOTS && (
        <li className={styles.free}>
          <button
            type="button"
            className={styles.add}
            onClick={() => input.current?.click()}
            onDragOver={(event) => event.preventDefault()}
            onDrop={drop}
          >
            <ImagePlus size={18} aria-hidden />
            {t('settings.bugReportScreenshotDropzoneText')}
          </button>
          <input
            ref={input}
            type="file"
            hidden
            multiple
            accept={FEEDBACK_SCREENSHOT_ACCEPT}
            onChange={({ currentTarget }) => {
              // The files are copied into an array first, because the reset of the value empties
              // the input's selection.
              onChange(addPicked(items, [...(currentTarget.files ?? [])]));
              // A picture that was removed could not be picked again.
              currentTarget.value = '';
            }}
          />
        </li>
      )}
    </ul>
  );
}

function Picture({ file, onRemove }: { file: File; onRemove(): void }) {
  const { t } = useTranslation();
  const [address, setAddress] = useState<string>();
  // An object URL keeps its file in memory until it is revoked, so the cleanup does that when the
  // file changes or the thumbnail goes. The first render has no address yet and shows no image.
  useEffect(() => {
    const created = URL.createObjectURL(file);
    setAddress(created);
    return () => URL.revokeObjectURL(created);
  }, [file]);
  return (
    <li className={styles.picture}>
      {address && <Image src={address} alt={file.name} width="100%" height="100%" />}
      <IconButton size="small" icon={X} label={t('common.remove')} className={styles.remove} onClick={onRemove} />
    </li>
  );
}
