import { clsx } from 'clsx';
import { ChevronDown } from 'lucide-react';
import { type ComponentProps, type PointerEvent, type ReactNode, useState } from 'react';
import { reducedMotion } from '../platform/media-query.ts';
import { useIsMobile } from '../viewport/layout-context.ts';
import { Spinner } from '../widgets/Spinner.tsx';
import styles from './RuntimeSelectorPill.module.css';

const MARQUEE_GAP_PX = 32;
const MARQUEE_SPEED_PX_PER_S = 30;

interface RuntimeSelectorPillProps extends Omit<ComponentProps<'button'>, 'children'> {
  testId?: string;
  label?: string;
  leading?: ReactNode;
  /** By default an arrow, when the pill opens something. */
  trailing?: ReactNode;
  loading?: boolean;
}

/** A choice in the tool bar of a composer. `aria-disabled` makes it a plain label that can still have a tooltip. */
export function RuntimeSelectorPill(props: RuntimeSelectorPillProps) {
  const { testId, label, leading, trailing, loading = false, className, ...button } = props;
  const end = trailing ?? (button['aria-haspopup'] && <ChevronDown size={14} aria-hidden />);
  return (
    <button
      type="button"
      data-testid={testId}
      aria-busy={loading || undefined}
      className={clsx(styles.pill, className)}
      {...button}
    >
      {leading}
      {label && <PillMarqueeLabel>{label}</PillMarqueeLabel>}
      {loading ? <RuntimeSelectorLoadingIndicator /> : end}
    </button>
  );
}

export function RuntimeSelectorLoadingIndicator() {
  return (
    <span className={styles.indicator} data-testid="runtime-selector-loading-indicator">
      <Spinner size={12} />
    </span>
  );
}

/** A label that does not fit scrolls past under the pointer. */
function PillMarqueeLabel({ children }: { children: string }) {
  const isMobile = useIsMobile();
  const [distancePx, setDistancePx] = useState(0);

  function start({ currentTarget: { scrollWidth, clientWidth } }: PointerEvent<HTMLElement>): void {
    if (isMobile || reducedMotion.get()) return;
    if (scrollWidth > clientWidth) setDistancePx(scrollWidth + MARQUEE_GAP_PX);
  }

  return (
    <span className={styles.label} dir="auto" onPointerEnter={start} onPointerLeave={() => setDistancePx(0)}>
      <span className={clsx(distancePx > 0 && styles.hidden)}>{children}</span>
      {distancePx > 0 && (
        <span
          className={styles.track}
          style={{ animationDuration: `${distancePx / MARQUEE_SPEED_PX_PER_S}s` }}
          aria-hidden
        >
          <span style={{ inlineSize: distancePx }}>{children}</span>
          <span style={{ inlineSize: distancePx }}>{children}</span>
        </span>
      )}
    </span>
  );
}
