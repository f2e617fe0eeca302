/*
 * Limits its children to a height and shows a toggle when they exceed it. The inner box is
 * measured, not the one that is cut, so the result is the full height in both the folded and the
 * unfolded state.
 */
import { clsx } from 'clsx';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type PropsWithChildren, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import styles from './CollapsibleContent.module.css';
import card from './card.module.css';

/** Cuts what is higher than `maxHeight` pixels, and offers the rest. */
export function CollapsibleContent({ maxHeight, children }: PropsWithChildren<{ maxHeight: number }>) {
  const { t } = useTranslation();
  const content = useRef<HTMLDivElement>(null);
  const [isOverflowing, setOverflowing] = useState(false);
  const [isCollapsed, setCollapsed] = useState(true);

  // A layout effect measures before the first paint, so the toggle does not pop in afterwards. The
  // observer then follows content that grows or shrinks later.
  useLayoutEffect(() => {
    const element = content.current;
    if (!element) return;
    // With a limit of 200, content 200 high gets no toggle and 201 does.
    const measure = () => setOverflowing(element.scrollHeight > maxHeight);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [maxHeight]);

  return (
    <div className={card.grow}>
      <div
        className={clsx(styles.box, isCollapsed && isOverflowing && styles.cut)}
        style={{ maxBlockSize: isCollapsed ? maxHeight : 'max-content' }}
      >
        <div ref={content}>{children}</div>
      </div>
      {isOverflowing && (
        <Button
          type="text"
          size="small"
          className={styles.toggle}
          aria-expanded={!isCollapsed}
          icon={isCollapsed ? <ChevronDown size={14} /> : <ChevronUp size={14} />}
          onClick={() => setCollapsed(!isCollapsed)}
        >
          {t(isCollapsed ? 'common.expandMore' : 'common.collapse')}
        </Button>
      )}
    </div>
  );
}
