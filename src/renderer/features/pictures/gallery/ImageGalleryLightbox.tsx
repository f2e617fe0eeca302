/*
 * Shows one picture of a list in a modal, with zooming, dragging and, for several pictures,
 * stepping and a row of thumbnails. The caller owns the choice: arrow keys, step buttons and
 * thumbnails only report an index, and the picture changes when the new `activeIndex` comes back.
 * Scale and position belong to the zoom hook, whose values go straight into the image's style.
 */
import { ChevronLeft, ChevronRight, RotateCcw, X, ZoomIn, ZoomOut } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { Modal } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { StepBack } from '../../../base/navigation/StepBack.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './gallery.module.css';
import { useImageZoomPan } from './use-image-zoom-pan.ts';

/**
 * A factor, not an amount: zooming out uses 1 / 1.25 = 0.8, so one step in and one step out cancel
 * each other.
 */
const ZOOM_STEP = 1.25;
/**
 * For a page that reads from left to right; other keys are not listed and do nothing.
 */
const STEPS_OF_KEYS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };
const MODAL_STYLES = { container: { padding: 0, overflow: 'hidden' } };

interface GalleryImage {
  key: string;
  src: string;
  name: string;
  actions: ReactNode;
}

interface Props {
  images: readonly GalleryImage[];
  /**
   * An index without a picture, such as -1, means closed.
   */
  activeIndex: number;
  onClose(): void;
  onSelect(index: number): void;
}

export function ImageGalleryLightbox(props: Props) {
  const image = props.images[props.activeIndex];
  // Closing unmounts the whole gallery, so its key handler and zoom state go with it.
  if (!image) return null;
  return (
    <Modal open centered footer={null} closable={false} width="94%" styles={MODAL_STYLES} onCancel={props.onClose}>
      <StepBack onBack={props.onClose} />
      <Gallery image={image} {...props} />
    </Modal>
  );
}

/**
 * Kept apart from the modal so that its hooks run only with a picture at hand.
 */
function Gallery({ image, images, activeIndex, onClose, onSelect }: Props & { image: GalleryImage }) {
  const { t, i18n } = useTranslation();
  const { scale, x, y, stage, zoom, reset, canZoomIn, canZoomOut, dragHandlers } = useImageZoomPan(image.key);
  const isMany = images.length > 1;
  // Wraps round at both ends. Adding the length keeps the sum from going negative, where `%` would
  // give a negative index: from the first of 3 backwards is (0 - 1 + 3) % 3 = 2.
  const step = (by: number) => onSelect((activeIndex + by + images.length) % images.length);
  const format = (value: number, style?: 'percent') => formatNumber(value, i18n.language, { style });

  // Listens only when there is another picture to go to.
  useKeyDown(isMany, ({ key }) => {
    const by = STEPS_OF_KEYS[key];
    // From right to left the next picture lies on the left, so the arrow keys swap. The buttons
    // need no such turn: theirs are fixed to previous and next, and only their icons are mirrored.
    if (by) step(document.dir === 'rtl' ? -by : by);
  });

  // The thumbnails go by the index in `images`, the same that the caller gets back. Only the
  // active one carries the ref, so choosing another picture moves the ref and brings that
  // thumbnail into view.
  return (
    <section className={styles.gallery} aria-label={image.name} data-testid="image-gallery">
      <header className={styles.bar}>
        <span className={styles.number} aria-live="polite">
          {format(activeIndex + 1)} / {format(images.length)}
        </span>
        <EllipsisText className={styles.name}>{image.name}</EllipsisText>
        <IconButton icon={X} label={t('common.close')} tooltip={null} className={styles.round} onClick={onClose} />
      </header>
      <div
        ref={stage}
        className={styles.stage}
        data-testid="image-gallery-stage"
        data-zoomed={scale > 1}
        data-thumbnails={isMany}
        data-scale={scale}
        data-pan-x={x}
        data-pan-y={y}
        {...dragHandlers}
      >
        <img src={image.src} alt={image.name} draggable={false} style={{ translate: `${x}px ${y}px`, scale }} />
        {isMany && (
          <div className={styles.steps}>
            <IconButton icon={ChevronLeft} isMirrored label={t('preview.previousImage')} onClick={() => step(-1)} />
            <IconButton icon={ChevronRight} isMirrored label={t('preview.nextImage')} onClick={() => step(1)} />
          </div>
        )}
      </div>
      <footer className={styles.bar}>
        <IconButton
          icon={ZoomOut}
          label={t('preview.zoomOut')}
          disabled={!canZoomOut}
          onClick={() => zoom(1 / ZOOM_STEP)}
        />
        <span className={styles.number} aria-live="polite">
          {format(scale, 'percent')}
        </span>
        <IconButton icon={ZoomIn} label={t('preview.zoomIn')} disabled={!canZoomIn} onClick={() => zoom(ZOOM_STEP)} />
        <IconButton icon={RotateCcw} label={t('preview.zoomReset')} onClick={reset} />
        {image.actions}
      </footer>
      {isMany && (
        <div className={styles.rail}>
          {images.map(({ key, src }, index) => (
            <button
              key={key}
              ref={index === activeIndex ? reveal : undefined}
              type="button"
              aria-label={t('preview.imageNumber', { index: index + 1 })}
              aria-pressed={index === activeIndex}
              onClick={() => onSelect(index)}
            >
              <img src={src} alt="" />
            </button>
          ))}
        </div>
      )}
    </section>
  );
}

/**
 * Defined outside the component so that it stays the same function: React then calls it when a
 * thumbnail becomes the active one, not on every render while zooming or dragging. It gets null
 * when the ref is taken away. `nearest` leaves a thumbnail that is already in view where it is.
 */
function reveal(thumbnail: HTMLElement | null): void {
  thumbnail?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
