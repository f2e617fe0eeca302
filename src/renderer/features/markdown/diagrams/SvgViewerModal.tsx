import { Scan, X, ZoomIn, ZoomOut } from 'lucide-react';
import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { clamp } from '../../../base/values/clamp.ts';
import { ViewerTools } from '../../../base/widgets/ViewerTools.tsx';
import styles from './SvgViewerModal.module.css';
import { getSvgSize, normalizeSvgForFit, type Size } from './svg-size.ts';
import { usePan } from './use-pan.ts';

const MARGIN_PX = 80;
const ZOOM = { min: 0.1, max: 10, wheelFactor: 1.1, buttonFactor: 1.25 };

interface SvgViewerModalProps {
  svg: string;
  ariaLabel: string;
  panelBackground?: string;
  onClose(): void;
}

/** A drawing over the whole window, fitted at first, to be zoomed and dragged. */
export function SvgViewerModal({ svg, ariaLabel, panelBackground, onClose }: SvgViewerModalProps) {
  const { t } = useTranslation();
  const dialog = useRef<HTMLDialogElement>(null);
  const [size, setSize] = useState(() => getSvgSize(svg));
  const [chosenScale, setScale] = useState<number>();
  const pan = usePan(0);
  const scale = chosenScale ?? (size ? getFittedScale(size) : 1);
  const zoom = (factor: number) => setScale(clamp(scale * factor, ZOOM.min, ZOOM.max));

  const zoomByWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    zoom(event.deltaY < 0 ? ZOOM.wheelFactor : 1 / ZOOM.wheelFactor);
  });
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    // React's own listener is passive.
    element?.addEventListener('wheel', (event) => zoomByWheel(event), { passive: false });
    const { scrollWidth: width = 0, scrollHeight: height = 0 } = element?.querySelector('svg') ?? {};
    if (width > 0 && height > 0) setSize((known) => known ?? { width, height });
  }, []);

  function reset(): void {
    setScale(undefined);
    pan.center();
  }

  const close = () => dialog.current?.close();
  const box = size
    ? { width: size.width * scale, height: size.height * scale }
    : { scale, maxWidth: '90vw', maxHeight: '80vh' };
  return createPortal(
    <dialog
      ref={dialog}
      className={styles.viewer}
      aria-label={ariaLabel}
      aria-modal
      onClose={onClose}
      onKeyDown={(event) => event.stopPropagation()}
      onClick={(event) => event.target === event.currentTarget && close()}
    >
      <div
        className={styles.panel}
        dir="ltr"
        style={{ ...box, translate: pan.translate, background: panelBackground }}
        {...pan.handlers}
        // A node may be a link, which would take the whole window elsewhere.
        onClickCapture={(event) => event.preventDefault()}
        dangerouslySetInnerHTML={{ __html: normalizeSvgForFit(svg) }}
      />
      <ViewerTools
        className={styles.tools}
        onClose={close}
        tools={[
          [ZoomOut, t('preview.zoomOut'), () => zoom(1 / ZOOM.buttonFactor)],
          [ZoomIn, t('preview.zoomIn'), () => zoom(ZOOM.buttonFactor)],
          [Scan, t('preview.zoomReset'), reset],
          [X, t('common.close'), close],
        ]}
      />
      <p className={styles.hint}>{t('preview.diagramZoomHint')}</p>
    </dialog>,
    document.body,
  );
}

function getFittedScale({ width, height }: Size): number {
  // So much at the sides of a phone would leave less for the drawing than it has in the reply.
  const sidePx = Math.min(MARGIN_PX, innerWidth / 16);
  const fitted = Math.min((innerWidth - 2 * sidePx) / width, (innerHeight - 2 * MARGIN_PX) / height);
  return clamp(fitted, ZOOM.min, ZOOM.max);
}
