/*
 * Draws the tab bar, the toolbar and the view of the active tab, and keeps track of where the
 * keyboard focus goes. Tabs and their content come from the preview context, while view mode,
 * split and inspect mode are local. Closing, saving and refreshing go through the guarded actions,
 * whose questions the dialogs at the end show. Document tabs get no `TabView` here, because
 * `DocumentsHost` keeps those mounted outside the panel.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../base/kit/index.ts';
import { StepBack } from '../../base/navigation/StepBack.tsx';
import { useStore } from '../../base/react/store.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { eventBus } from '../../state/events/event-bus.ts';
import { MAX_BROWSER_TABS } from '../../state/preview-tabs/browser-tabs.ts';
import { usePreviewContext } from '../../state/preview-tabs/context.ts';
import { isDocument } from '../../state/preview-tabs/file-types.ts';
import type { PreviewTab } from '../../state/preview-tabs/tab.ts';
import {
  PreviewToolbarExtrasProvider,
  TOOLBAR_SLOT,
  toolbarExtras,
  type ViewMode,
} from '../../state/preview-tabs/viewer.ts';
import { showPagesIn } from '../in-app-browser/page-box.ts';
import { PreviewCloseConfirmDialogs } from './panel/PreviewCloseConfirmDialogs.tsx';
import { PreviewTabBar } from './panel/PreviewTabBar.tsx';
import { type MenuTarget, PreviewTabContextMenu } from './panel/PreviewTabContextMenu.tsx';
import { PreviewToolbar } from './panel/PreviewToolbar.tsx';
import styles from './panel/panel.module.css';
import { hasToolbar } from './panel/tab-rules.ts';
import { useGuardedActions } from './panel/use-guarded-actions.ts';
import { usePreviewKeyboardShortcuts } from './panel/use-shortcuts.ts';
import { TabView } from './viewers/TabView.tsx';

/** The open tabs and the view of the active one. It fills its parent. */
export function PreviewPanel() {
  const preview = usePreviewContext();
  const { tabs, activeTab } = preview;
  const isMobile = useIsMobile();
  // Serves three ends: the scope of the shortcuts, the test whether the focus is inside, and the
  // place the focus falls back to. The section's `tabIndex` of -1 lets it take the focus from
  // code.
  const root = useRef<HTMLElement>(null);
  // The callback must not be called during this render, since `isFocusInside` is a const set
  // further down.
  const actions = useGuardedActions(() => isFocusInside() && root.current?.focus());
  const [menu, setMenu] = useState<MenuTarget>();
  // Split and inspect mode are not tied to `viewKey`, so they stay as they are when another tab
  // becomes active.
  const [isSplit, setSplit] = useState(false);
  const [inspectMode, setInspectMode] = useState(false);
  const extras = useStore(toolbarExtras);

  // Another tab, another file in the same tab or another content type gives a new key, and with it
  // the plain preview.
  const viewKey = `${activeTab?.id}:${activeTab?.metadata?.file_path}:${activeTab?.content_type}`;
  const [view, setView] = useState<{ key: string; mode: ViewMode }>({ key: viewKey, mode: 'preview' });
  // Set while rendering, so React renders again at once and the new tab does not appear in the old
  // tab's mode. The comparison ends the repetition.
  if (view.key !== viewKey) setView({ key: viewKey, mode: 'preview' });

  const { t } = useTranslation();
  useWarning(preview.browserTabLimitHitAt, t('preview.browser.tabLimitReached', { count: MAX_BROWSER_TABS }));
  useWarning(preview.persistQuotaExceededAt, t('preview.persistQuotaExceeded'));
  usePreviewKeyboardShortcuts({
    isDirty: Boolean(activeTab?.isDirty),
    onSave: actions.save,
    onCloseActiveTab() {
      // Without a tab to close the shortcut does nothing. Otherwise it takes the same way as a
      // click in the tab bar, including the move of the focus.
      const tab = actions.findTabToClose();
      if (tab) close(tab);
    },
    scopeRef: root,
  });

  const closePanel = () => actions.close(tabs, preview.closePreview);

  const isFocusInside = () => root.current?.contains(document.activeElement);

  function close(tab: PreviewTab): void {
    // What has the focus goes with the tab, and the next key must still find the panel. A question comes first.
    if (!tab.isDirty) root.current?.focus();
    actions.close([tab]);
  }

  // The focus would go with the panel. What is typed next is a message.
  useLayoutEffect(
    () => () => {
      // The cleanup of a layout effect runs before React takes the nodes away, so the focus can
      // still be found inside the panel. The functions are those of the first render, which does
      // no harm as they read the ref and the document anew.
      if (isFocusLost() || isFocusInside()) eventBus.emit('sendbox.focus');
    },
    [],
  );

  // Hooks must run in the same order in every render, so they all stand above this return. That is
  // why the code above reads `activeTab` with a question mark.
  if (!preview.isOpen || !activeTab) return null;
  return (
    <section
      ref={root}
      className={styles.panel}
      tabIndex={-1}
      aria-label={t('preview.preview')}
      data-testid="preview-panel"
      data-preview-tab={activeTab.id}
    >
      <StepBack onBack={closePanel} />
      <PreviewTabBar
        tabs={tabs}
        activeTabId={activeTab.id}
        isMaximized={preview.isMaximized}
        onSwitchTab={preview.switchTab}
        onCloseTab={close}
        onContextMenu={setMenu}
        onClosePanel={closePanel}
        onNewBrowserTab={() => preview.openBrowserTab()}
        onToggleMaximize={isMobile ? undefined : preview.toggleMaximized}
      />
      {hasToolbar(activeTab) && (
        <PreviewToolbar
          tab={activeTab}
          hasUpdate={preview.tabsWithUpdate.has(activeTab.id)}
          viewMode={view.mode}
          isSplit={isSplit}
          inspectMode={inspectMode}
          extras={extras}
          onViewModeChange={(mode) => {
            // Stored under the current key, or the comparison during render would set it back to
            // the preview.
            setView({ key: viewKey, mode });
            // Choosing one mode ends the split.
            setSplit(false);
          }}
          onSplitScreenToggle={() => setSplit(!isSplit)}
          onInspectModeToggle={() => setInspectMode(!inspectMode)}
          onRefresh={() => actions.refresh(activeTab)}
          onSave={actions.save}
        />
      )}
      <div className={styles.view} role="tabpanel" aria-label={activeTab.title}>
        {!isDocument(activeTab) && (
          <PreviewToolbarExtrasProvider value={TOOLBAR_SLOT}>
            <TabView
              key={`${viewKey}:${activeTab.metadata?.truncated}`}
              tab={activeTab}
              viewMode={view.mode}
              isSplit={isSplit}
              inspectMode={inspectMode}
              onChange={preview.updateContent}
            />
          </PreviewToolbarExtrasProvider>
        )}
        <div ref={showPagesIn} className={styles.pages} />
      </div>
      {menu && (
        <PreviewTabContextMenu
          target={menu}
          tabs={tabs}
          onCloseTabs={actions.close}
          onClose={() => setMenu(undefined)}
        />
      )}
      <PreviewCloseConfirmDialogs actions={actions} onCloseAnswered={() => isFocusLost() && root.current?.focus()} />
    </section>
  );
}

/** A question gives it back as it closes, unless the view that had it has gone with its tab. */
function isFocusLost(): boolean {
  // Once the focused node has been removed, the browser names the body as active. A focused button
  // in a dialog counts as lost too, but a text field there does not, and neither does an element
  // elsewhere on the page.
  const focused = document.activeElement;
  // In a dialog of others somebody may be writing.
  return (
    focused === document.body || Boolean(focused?.closest('[role="dialog"]') && !focused.matches('input, textarea'))
  );
}

/** Each event is told once, however often the panel is mounted. */
const toldEvents = new Set<number>();

/**
 * The number identifies the event, and null means that there was none. A new number warns again.
 */
function useWarning(happenedAt: number | null, text: string): void {
  useEffect(() => {
    if (happenedAt === null || toldEvents.has(happenedAt)) return;
    // Noted at module level, so neither a new mount nor a text changed by another language repeats
    // the warning.
    toldEvents.add(happenedAt);
    toast.warning(text, { key: text });
  }, [happenedAt, text]);
}
