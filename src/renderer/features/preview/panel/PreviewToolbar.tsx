/*
 * Draws the row of buttons above a preview and decides which of them the tab gets. The decisions
 * come from the rules in `tab-rules.ts`, from the content type and from whether the app runs on
 * the desktop. It keeps no state of its own: view mode, split, inspect, refresh and save are
 * reported through callbacks, while download and opening in the system act on the tab directly.
 */
import { Columns2, Download, ExternalLink, RefreshCw, Save, SquareDashedMousePointer } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { ToolbarButton, ViewModeSwitch } from '../../../base/widgets/toolbar.tsx';
import type { ToolbarExtras, ViewerProps, ViewMode } from '../../../state/preview-tabs/viewer.ts';
import { downloadTab } from './download-tab.ts';
import { openInSystem } from './file-actions.ts';
import styles from './panel.module.css';
import {
  canDownloadPreview,
  canOpenInSystem,
  canSave,
  getPreviewRefreshState,
  hasNoRenderableContent,
} from './tab-rules.ts';

/**
 * There is no text for `hidden`, because the refresh button is not drawn in that state. The check
 * around the button also narrows the type, so this lookup needs no fallback.
 */
const REFRESH_TOOLTIPS = {
  updated: 'preview.refresh.hasUpdate',
  'idle-no-signal': 'preview.refresh.noSignalSource',
  disabled: 'preview.refresh.unavailable',
  idle: 'preview.refresh.tooltip',
} as const;

interface PreviewToolbarProps extends Omit<ViewerProps, 'onChange'> {
  /**
   * Matters only for a tab that can be rendered and has a file reference. The other refresh states
   * are decided before it is looked at.
   */
  hasUpdate: boolean;
  /**
   * Parts supplied for the two sides of the bar. Whether `left` is filled also decides where the
   * file buttons stand.
   */
  extras: ToolbarExtras | null;
  onViewModeChange(mode: ViewMode): void;
  onSplitScreenToggle(): void;
  onInspectModeToggle(): void;
  onRefresh(): void;
  onSave(): void;
}

/**
 * The callbacks stay together in `on`, so `on.onSave` and its like are the caller's functions, not
 * local ones.
 */
export function PreviewToolbar({ tab, hasUpdate, viewMode, isSplit, inspectMode, extras, ...on }: PreviewToolbarProps) {
  const { t } = useTranslation();
  // Without renderable content the type counts as undefined, which removes the view switch, the
  // split button and the inspect button together. An oversized html tab therefore shows none of
  // the three.
  const shownType = hasNoRenderableContent(tab) ? undefined : tab.content_type;
  // A diff gets the view switch but no split, so it is missing here and tested separately below.
  const canSplit = shownType === 'markdown' || shownType === 'html';
  const refreshState = getPreviewRefreshState(tab, hasUpdate);
  // Names what the next press will do, while `aria-pressed` tells the present state.
  const splitLabel = t(isSplit ? 'preview.closeSplitScreen' : 'preview.openSplitScreen');

  // Built once and placed in one of two spots: before the left extras if there are any, otherwise
  // after the spring and the right extras. The two conditions exclude each other, so the buttons
  // never appear twice.
  const fileButtons = (
    <>
      {isDesktopApp() && canOpenInSystem(tab) && (
        <ToolbarButton icon={ExternalLink} title={t('preview.openInSystemApp')} onClick={() => openInSystem(tab)}>
          {t('preview.openInSystemApp')}
        </ToolbarButton>
      )}
      {canDownloadPreview(tab) && (
        <ToolbarButton icon={Download} title={t('preview.downloadFile')} onClick={() => downloadTab(tab)}>
          {t('common.download')}
        </ToolbarButton>
      )}
    </>
  );

  return (
    <div className={styles.toolbarFrame}>
      <div className={styles.toolbar} data-testid="preview-toolbar">
        {(canSplit || shownType === 'diff') && (
          <ViewModeSwitch
            mode={viewMode}
            sourceLabel={shownType === 'html' ? t('preview.code') : undefined}
            onChange={on.onViewModeChange}
          />
        )}
        {canSplit && (
          <ToolbarButton
            icon={Columns2}
            title={splitLabel}
            aria-label={splitLabel}
            aria-pressed={isSplit}
            onClick={on.onSplitScreenToggle}
          />
        )}
        {extras?.left && fileButtons}
        {extras?.left}
        <span className={styles.spring} />
        {refreshState !== 'hidden' && (
          <ToolbarButton
            icon={RefreshCw}
            title={t(REFRESH_TOOLTIPS[refreshState])}
            tone={refreshState === 'updated' ? 'warning' : undefined}
            isInert={refreshState === 'disabled'}
            data-refresh-state={refreshState}
            onClick={on.onRefresh}
          >
            {t('preview.refresh.label')}
          </ToolbarButton>
        )}
        {extras?.right}
        {!extras?.left && fileButtons}
        {shownType === 'html' && isDesktopApp() && (
          <ToolbarButton
            icon={SquareDashedMousePointer}
            title={t(inspectMode ? 'preview.html.inspectElementDisable' : 'preview.html.inspectElementEnable')}
            aria-pressed={inspectMode}
            onClick={on.onInspectModeToggle}
          >
            {t(inspectMode ? 'preview.html.inspecting' : 'preview.html.inspectElement')}
          </ToolbarButton>
        )}
        {canSave(tab) && (
          <ToolbarButton
            icon={Save}
            title={t(tab.isDirty ? 'preview.save.tooltip' : 'preview.save.clean')}
            tone={tab.isDirty ? 'primary' : undefined}
            isInert={!tab.isDirty}
            onClick={on.onSave}
          >
            {t('common.save')}
          </ToolbarButton>
        )}
      </div>
    </div>
  );
}
