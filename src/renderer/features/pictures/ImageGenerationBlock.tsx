/*
 * Lays out picture slots and links them to a shared gallery. Each finished slot finds its own
 * address and reports it upwards, and the addresses collected by slot key decide which pictures
 * the gallery can show. The open picture is remembered by key and turned into an index on each
 * render, so it stays the same one when other slots finish or drop out.
 */
import { useCallback, useState } from 'react';
import { GeneratedImageResult } from './block/GeneratedImageResult.tsx';
import { ImageActions } from './block/ImageActions.tsx';
import { getSlotName } from './block/slot-name.ts';
import { GeneratedImagePlaceholder } from './GeneratedImagePlaceholder.tsx';
import { ImageGalleryLightbox } from './gallery/ImageGalleryLightbox.tsx';
import styles from './pictures.module.css';
import type { ImageSlot } from './slot.ts';

interface Props {
  /**
   * Their keys must differ, as addresses, the open picture and the rendered elements all go by
   * them.
   */
  slots: readonly ImageSlot[];
  showFileActions?: boolean;
  downloadLabel?: string;
}

/** One picture or a grid of them, each with its actions. A click opens them in a gallery. */
export function ImageGenerationBlock({ slots, showFileActions = true, downloadLabel }: Props) {
  const [addresses, setAddresses] = useState<Record<string, string | undefined>>({});
  const [openKey, setOpenKey] = useState<string>();
  const isMany = slots.length > 1;
  const closeGallery = () => setOpenKey(undefined);
  // Must keep its identity: the results report from an effect that depends on it, and a new
  // function on each render would make them withdraw and report their address each time.
  const noteAddress = useCallback((key: string, src: string | undefined) => {
    // Handing back the former object tells React that nothing has changed.
    setAddresses((former) => (former[key] === src ? former : { ...former, [key]: src }));
    // A picture that loses its address also leaves the gallery, so the gallery closes if that was
    // the open one. Any other open picture stays.
    if (!src) setOpenKey((open) => (open === key ? undefined : open));
  }, []);

  // Passes the path along with the address, because saving prefers the path.
  const renderFileActions = ({ path }: ImageSlot, src: string) =>
    showFileActions && <ImageActions src={src} source={path} downloadLabel={downloadLabel} />;

  // Indexes here are not those of the slots: of a finished, a pending and a finished slot, the
  // third is image 1.
  const images = slots.flatMap((slot) => {
    const src = addresses[slot.key];
    if (slot.state !== 'complete' || !src) return [];
    // A slot can supply separate actions for the gallery, which are given the means to close it.
    // Without them its usual ones appear.
    const actions = (
      <>
        {slot.galleryActions?.(closeGallery) ?? slot.actions}
        {renderFileActions(slot, src)}
      </>
    );
    return { key: slot.key, src, name: getSlotName(slot), actions };
  });

  // The inner key starts a result afresh when its source changes, so no loaded address or failure
  // carries over. A pending slot shows the spinner unless its own `pending` is false. With no
  // picture open, or one without an address, `findIndex` gives -1 and the gallery draws nothing.
  return (
    <div
      className={styles.block}
      data-testid="image-generation-block"
      data-layout={isMany ? 'responsive-grid' : 'single-image'}
    >
      <div className={styles.grid} data-testid="image-generation-rail" data-compact={isMany} data-count={slots.length}>
        {slots.map((slot) => (
          <div key={slot.key} className={styles.slot} data-testid="image-generation-slot" data-state={slot.state}>
            {slot.state === 'complete' ? (
              <GeneratedImageResult
                key={slot.src ?? slot.path}
                slot={slot}
                isCompact={isMany}
                onAddress={noteAddress}
                onOpen={() => setOpenKey(slot.key)}
                renderFileActions={(src) => renderFileActions(slot, src)}
              />
            ) : (
              <GeneratedImagePlaceholder
                ratio={slot.ratio}
                label={slot.label}
                notice={slot.notice}
                fillWidth={isMany}
                pending={slot.state === 'pending' && slot.pending !== false}
                failed={slot.state === 'error'}
                modelName={isMany ? undefined : slot.modelName}
              />
            )}
          </div>
        ))}
      </div>
      <ImageGalleryLightbox
        images={images}
        activeIndex={images.findIndex(({ key }) => key === openKey)}
        onClose={closeGallery}
        onSelect={(index) => setOpenKey(images[index]?.key)}
      />
    </div>
  );
}
