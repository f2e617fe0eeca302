/*
 * Shows the open tabs in a strip that scrolls sideways, followed by the buttons for a new browser
 * tab, the size and the closing of the panel. It changes no tab itself: clicks, keys and the
 * context menu are reported to the parent, which passes new props back. `PreviewTabBar` handles
 * the arrow keys for the whole strip, while each `Tab` handles its own mouse events and keeps
 * itself in sight while active.
 */
import { Maximize2, Minimize2, PanelRightClose, Plus, X } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import type { MenuTarget } from './PreviewTabContextMenu.tsx';
import styles from './panel.module.css';
import { useTabFadeState } from './use-tab-fade.ts';

const MIDDLE_BUTTON = 1;

/**
 * What a single tab reports. The bar collects these as `handlers` and spreads them over its tabs.
 */
interface TabHandlers {
  onSwitchTab(tabId: string): void;
  onCloseTab(tab: PreviewTab): void;
  onContextMenu(target: MenuTarget): void;
}

interface PreviewTabBarProps extends TabHandlers {
  tabs: readonly PreviewTab[];
  activeTabId: string;
  isMaximized: boolean;
  onClosePanel(): void;
  onNewBrowserTab(): void;
  /**
   * Left out, the button for the size is not shown, as on a phone.
   */
  onToggleMaximize?(): void;
}

export function PreviewTabBar(props: PreviewTabBarProps) {
  const { tabs, activeTabId, isMaximized, onClosePanel, onNewBrowserTab, onToggleMaximize, ...handlers } = props;
  const { t, i18n } = useTranslation();
  const { stripRef, fadesStart, fadesEnd } = useTabFadeState();

  function switchByKey(event: KeyboardEvent<HTMLElement>): void {
    const index = tabs.findIndex((tab) => tab.id === activeTabId);
    // In a right-to-left language the next tab stands to the left, so the arrows change their
    // meaning.
    const step = i18n.dir() === 'rtl' ? -1 : 1;
    // With the second of three tabs active, ArrowRight gives 2 and ArrowLeft 0, or the reverse
    // from right to left. Other keys give -1.
    const next = { ArrowRight: index + step, ArrowLeft: index - step, Home: 0, End: tabs.length - 1 }[event.key] ?? -1;
    // An index outside the list finds no tab, so the arrows stop at both ends, and other keys keep
    // their usual effect.
    if (!tabs[next]) return;
    event.preventDefault();
    handlers.onSwitchTab(tabs[next].id);
    // The tabs stand in the strip in the order of the array, so the same index finds the button.
    // It can take the focus although its `tabIndex` is still -1.
    event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')[next]?.focus();
  }

  return (
    <div className={styles.tabBar}>
      <div
        ref={stripRef}
        className={styles.strip}
        role="tablist"
        data-fades-start={fadesStart || undefined}
        data-fades-end={fadesEnd || undefined}
        onKeyDown={switchByKey}
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
      >
        {tabs.map((tab) => (
          <Tab key={tab.id} tab={tab} isActive={tab.id === activeTabId} {...handlers} />
        ))}
      </div>
      <IconButton size="small" icon={Plus} label={t('preview.browser.newTab')} onClick={onNewBrowserTab} />
      <span className={styles.spring} />
      {onToggleMaximize && (
        <IconButton
          icon={isMaximized ? Minimize2 : Maximize2}
          label={t(isMaximized ? 'preview.restorePanel' : 'preview.maximizePanel')}
          onClick={onToggleMaximize}
        />
      )}
      <IconButton icon={PanelRightClose} isMirrored label={t('preview.collapsePanel')} onClick={onClosePanel} />
    </div>
  );
}

function Tab({
  tab,
  isActive,
  onSwitchTab,
  onCloseTab,
  onContextMenu,
}: TabHandlers & { tab: PreviewTab; isActive: boolean }) {
  const { t } = useTranslation();
  const box = useRef<HTMLDivElement>(null);
  // The address that failed, not a mere flag, so that another favicon of the same tab is tried
  // again.
  const [brokenIcon, setBrokenIcon] = useState<string>();
  // Tabs of other types fall back to the empty object, and both values are undefined.
  const { favicon, agentActive } = (tab.content_type === 'browser' && tab.metadata) || {};
  // Shows the active tab, also when a longer title has widened it or the panel has become narrower.
  useEffect(() => {
    const { current: tabBox } = box;
    if (!isActive || !tabBox?.parentElement) return;
    // The observer also reports once when it starts, which brings a newly active tab into sight.
    // With `nearest`, a tab already in full view does not move.
    const observer = new ResizeObserver(() => tabBox.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    observer.observe(tabBox);
    // The parent is the strip, whose width follows that of the panel.
    observer.observe(tabBox.parentElement);
    return () => observer.disconnect();
  }, [isActive]);

  function closeByMiddleButton(event: MouseEvent): void {
    // `auxclick` also comes from the right button, which must open the menu and not close the tab.
    if (event.button !== MIDDLE_BUTTON) return;
    event.preventDefault();
    event.stopPropagation();
    onCloseTab(tab);
  }

  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    // The position is measured from the window's corner. The tab is named by its id, and the menu
    // gets the list of tabs separately.
    onContextMenu({ tabId: tab.id, x: event.clientX, y: event.clientY });
  }

  return (
    <div ref={box} className={styles.tab} data-active={isActive || undefined}>
      <button
        type="button"
        role="tab"
        className={styles.tabLabel}
        title={tab.metadata?.file_path ?? tab.title}
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        onClick={() => onSwitchTab(tab.id)}
        onAuxClick={closeByMiddleButton}
        // Otherwise the press starts the browser's own scrolling.
        onMouseDown={(event) => event.button === MIDDLE_BUTTON && event.preventDefault()}
        onContextMenu={openMenu}
      >
        {favicon && favicon !== brokenIcon && (
          <img
            src={favicon}
            alt=""
            width={12}
            height={12}
            referrerPolicy="no-referrer"
            onError={() => setBrokenIcon(favicon)}
          />
        )}
        <bdi>{tab.title}</bdi>
        {agentActive && <span className={styles.dot} data-pulses title={t('preview.browser.agentActiveTooltip')} />}
        {tab.isDirty && <span className={styles.dot} title={t('preview.unsavedChangesTitle')} />}
      </button>
      <button
        type="button"
        className={styles.tabClose}
        aria-label={`${t('preview.close')} ${tab.title}`}
        title={t('preview.close')}
        tabIndex={isActive ? 0 : -1}
        onClick={() => onCloseTab(tab)}
        onAuxClick={closeByMiddleButton}
        onContextMenu={openMenu}
      >
        <X size={14} aria-hidden />
      </button>
    </div>
  );
}
