/*
 * Scrolls a row sideways and shows an arrow on each side where something is out of sight.
 * Scrolling and changes of size both lead to measure, which sets the two flags that decide on the
 * arrows.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type PropsWithChildren, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './HorizontalScroll.module.css';

const STEP_PX = 200;
const ARROWS = {
  start: { icon: ChevronLeft, labelKey: 'common.goBack', step: -STEP_PX },
  end: { icon: ChevronRight, labelKey: 'common.more', step: STEP_PX },
};

/** One row of chips, with an arrow at each side behind which there are more. */
export function HorizontalScroll({ children }: PropsWithChildren) {
  const { t } = useTranslation();
  const viewport = useRef<HTMLDivElement>(null);
  const [hasMoreAtStart, setMoreAtStart] = useState(false);
  const [hasMoreAtEnd, setMoreAtEnd] = useState(false);

  useLayoutEffect(() => {
    const box = viewport.current;
    if (!box) return;
    const measure = () => {
      // Negative in right-to-left languages.
      const offset = Math.abs(box.scrollLeft);
      setMoreAtStart(offset > 1);
      // In a box 300 wide with 500 of content, offset 0 shows the end arrow alone and offset 200
      // the start arrow alone. The pixel of slack absorbs fractional offsets, which could
      // otherwise leave an arrow at the very end.
      setMoreAtEnd(offset + box.clientWidth < box.scrollWidth - 1);
    };
    const observer = new ResizeObserver(measure);
    // The row is observed as well as the box, since added chips can widen it while the box keeps
    // its size. Observing also triggers the first measurement.
    for (const element of [box, ...box.children]) observer.observe(element);
    box.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      box.removeEventListener('scroll', measure);
    };
  }, []);

  function arrow(side: keyof typeof ARROWS) {
    const { icon, labelKey, step } = ARROWS[side];
    // scrollBy takes physical directions, so the step changes its sign where the text runs from
    // right to left.
    const scroll = (box: HTMLElement | null) => box?.scrollBy({ left: box.matches(':dir(rtl)') ? -step : step });
    return (
      <IconButton
        isMirrored
        className={styles.arrow}
        data-side={side}
        icon={icon}
        label={t(labelKey)}
        onClick={() => scroll(viewport.current)}
      />
    );
  }

  return (
    <div className={styles.frame}>
      <div ref={viewport} className={styles.viewport}>
        <div className={styles.row}>{children}</div>
      </div>
      {hasMoreAtStart && arrow('start')}
      {hasMoreAtEnd && arrow('end')}
    </div>
  );
}
