/*
 * Shows one finished picture, from the address in its slot or from one loaded for its path. Until
 * there is an address, or after a failure, a placeholder takes its place, with a retry button in
 * the latter case. The address in use is reported to the parent, which needs it for the gallery.
 */
import { Maximize2 } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { makeLocalFileRef } from '../../../state/files/file-ref.ts';
import { loadPictureAddress } from '../../../state/files/picture-address.ts';
import { GeneratedImagePlaceholder } from '../GeneratedImagePlaceholder.tsx';
import styles from '../pictures.module.css';
import { type ImageSlot, parseAspectRatio } from '../slot.ts';
import { getSlotName } from './slot-name.ts';

interface Props {
  slot: ImageSlot;
  isCompact: boolean;
  /** Told the picture's address while it is shown, and nothing when it goes. */
  onAddress(key: string, src: string | undefined): void;
  onOpen(): void;
  renderFileActions(src: string): ReactNode;
}

export function GeneratedImageResult({ slot, isCompact, onAddress, onOpen, renderFileActions }: Props) {
  const { t } = useTranslation();
  const { key, path, ratio } = slot;
  const [loaded, setLoaded] = useState<string>();
  const [hasFailed, setFailed] = useState(false);
  // A failure outranks both addresses, and the slot's own comes before the loaded one.
  const src = hasFailed ? undefined : (slot.src ?? loaded);
  // True at the start without an address, and again after a retry, which is what sets the effect
  // below going.
  const needsLoad = !src && !hasFailed;

  useEffect(() => {
    if (!needsLoad) return;
    // With neither an address nor a path there is nothing to load, so the retry button leads
    // straight back here.
    if (!path) return setFailed(true);
    loadPictureAddress(makeLocalFileRef(path)).then(setLoaded, () => setFailed(true));
  }, [path, needsLoad]);

  // The cleanup withdraws the address when it changes and when the picture unmounts, so the parent
  // does not keep one that is no longer shown.
  useEffect(() => {
    onAddress(key, src);
    return () => onAddress(key, undefined);
  }, [key, src, onAddress]);

  function fail(): void {
    // Forgetting the loaded address makes a retry load it again. An address from the slot is
    // simply tried once more.
    setLoaded(undefined);
    setFailed(true);
    slot.onError?.();
  }

  // Clearing the failure is all that a retry does; the image or the load follows from the state.
  if (!src) {
    const label = t(`conversation.taskSurface.${hasFailed ? 'previewFailed' : 'states.verification_required'}`);
    return (
      <GeneratedImagePlaceholder {...{ ratio, label }} fillWidth={isCompact} pending={!hasFailed} failed={hasFailed}>
        {hasFailed && (
          <Button size="small" onClick={() => setFailed(false)}>
            {t('common.retry')}
          </Button>
        )}
      </GeneratedImagePlaceholder>
    );
  }

  const name = getSlotName(slot);
  // Can be false when file actions are switched off; without actions of the slot either, the row
  // below is left out.
  const fileActions = renderFileActions(src);
  // Only a picture among several is held to the slot's ratio; a single one gets none set here.
  const aspectRatio = isCompact ? parseAspectRatio(ratio) : undefined;
  return (
    <>
      <button type="button" className={styles.picture} style={{ aspectRatio }} aria-label={name} onClick={onOpen}>
        <img src={src} alt={name} loading={isCompact ? 'lazy' : undefined} onError={fail} />
        <span className={styles.expand} aria-hidden>
          <Maximize2 size={14} />
        </span>
      </button>
      {(slot.actions || fileActions) && (
        <div className={styles.actions}>
          {slot.actions}
          {fileActions}
        </div>
      )}
    </>
  );
}
