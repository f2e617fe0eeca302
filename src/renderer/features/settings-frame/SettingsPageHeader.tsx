/*
 * Draws the heading of a settings page and, if tabs are given, a strip of them below it. The strip
 * holds no state: the caller owns `activeTab` and learns of a choice through `onTabChange`,
 * whether by click or arrow key.
 */
import { clsx } from 'clsx';
import type { KeyboardEvent, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { PageHeading, type PageHeadingProps } from '../../base/widgets/Page.tsx';
import styles from './SettingsPageHeader.module.css';

interface TabsProps<Key> {
  tabs?: readonly { key: Key; label: ReactNode; count?: number }[];
  activeTab?: Key;
  onTabChange?(key: Key): void;
}

/** The first child of a `Page` that has no title of its own. */
export function SettingsPageHeader<Key extends string>(
  props: PageHeadingProps & TabsProps<Key> & { sticky?: boolean },
) {
  const { title, description, actions, sticky = true, ...tabs } = props;
  return (
    <div className={clsx(styles.header, sticky && styles.sticky)}>
      <PageHeading title={title} description={description} actions={actions} />
      {tabs.tabs && <TabStrip {...tabs} />}
    </div>
  );
}

/**
 * Only the active tab is in the Tab key's order; the arrow keys reach the others. The scroll ref
 * moves with the active tab, so React calls it when another tab becomes active, not on every
 * render.
 */
export function TabStrip<Key extends string>({ tabs = [], activeTab, onTabChange }: TabsProps<Key>) {
  const { i18n } = useTranslation();
  return (
    <div role="tablist" className={styles.tabs}>
      {tabs.map(({ key, label, count }) => (
        <button
          key={key}
          type="button"
          role="tab"
          aria-selected={key === activeTab}
          tabIndex={key === activeTab ? 0 : -1}
          className={styles.tab}
          ref={key === activeTab ? bringIntoStrip : undefined}
          onClick={() => onTabChange?.(key)}
          onKeyDown={moveToNeighbour}
        >
          {label}
          {count !== undefined && <span className={styles.count}>{count.toLocaleString(i18n.language)}</span>}
        </button>
      ))}
    </div>
  );
}

/** Not `scrollIntoView`, which would move the page too. */
function bringIntoStrip(tab: HTMLElement | null): void {
  // React also calls a ref with null when the tab loses it or is removed.
  const strip = tab?.parentElement;
  if (!tab || !strip) return;
  const [inner, outer] = [tab.getBoundingClientRect(), strip.getBoundingClientRect()];
  // At most one term differs from zero for a tab narrower than the strip. In a strip from 0 to
  // 300, a tab from 280 to 340 scrolls it by 40, one starting at -25 by -25, and one fully visible
  // not at all.
  strip.scrollLeft += Math.min(inner.left - outer.left, 0) + Math.max(inner.right - outer.right, 0);
}

function moveToNeighbour({ key, currentTarget: tab }: KeyboardEvent<HTMLElement>): void {
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
  // In a right-to-left strip the next tab lies to the left: ArrowLeft gives `false === false`, so
  // it moves forward, and ArrowRight moves back.
  const isForward = (key === 'ArrowRight') === tab.matches(':dir(ltr)');
  const neighbour = isForward ? tab.nextElementSibling : tab.previousElementSibling;
  // There is no wrapping: at either end the sibling is null and the focus stays.
  if (!(neighbour instanceof HTMLElement)) return;
  neighbour.focus();
  // The click runs the neighbour's own `onClick`, so moving the focus also selects the tab.
  neighbour.click();
}
