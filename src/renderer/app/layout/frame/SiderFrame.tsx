import { clsx } from 'clsx';
import { PanelLeftClose } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { StepBack } from '../../../base/navigation/StepBack.tsx';
import { useResizableSplit } from '../../../base/split/use-resizable-split.tsx';
import type { Layout } from '../../../base/viewport/layout-context.ts';
import { useWindowWidth } from '../../../base/viewport/viewport.ts';
import {
  getMobileSiderWidth,
  getSiderMaxWidth,
  SIDER_DEFAULT_WIDTH,
  SIDER_MIN_WIDTH,
} from '../../../base/viewport/widths.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { Brand } from './Brand.tsx';
import styles from './SiderFrame.module.css';

/** The sider's place: beside the page and resizable, or on a phone over it. */
export function SiderFrame({
  isMobile,
  siderCollapsed,
  setSiderCollapsed,
  children,
}: Layout & { children: ReactNode }) {
  const { t } = useTranslation();
  const windowWidth = useWindowWidth();
  const maxWidth = getSiderMaxWidth(windowWidth);
  const { splitRatio, createDragHandle } = useResizableSplit({
    unit: 'px',
    defaultWidth: SIDER_DEFAULT_WIDTH,
    minWidth: SIDER_MIN_WIDTH,
    maxWidth,
    storageKey: 'sider-width-px',
    collapseThreshold: SIDER_MIN_WIDTH,
    collapsed: siderCollapsed,
    onCollapsedChange: setSiderCollapsed,
  });
  const width = isMobile ? getMobileSiderWidth(windowWidth) : Math.min(splitRatio, maxWidth);
  const isOverlayOpen = isMobile && !siderCollapsed;
  const collapse = () => setSiderCollapsed(true);

  useKeyDown(isOverlayOpen, (event) => {
    if (event.key === 'Escape' && !event.defaultPrevented) collapse();
  });

  return (
    <>
      {isOverlayOpen && <StepBack onBack={collapse} />}
      {isOverlayOpen && <div className={styles.backdrop} onClick={collapse} aria-hidden />}
      <aside
        className={clsx('layout-sider', styles.sider, isMobile && styles.overlay)}
        style={{ inlineSize: siderCollapsed ? 0 : width }}
        data-docked={!isMobile && !siderCollapsed ? '' : undefined}
      >
        <div className={styles.clip} inert={siderCollapsed}>
          <div className={styles.panel} style={{ inlineSize: width }}>
            <div className={styles.header}>
              <Brand onLeaveSettings={isMobile ? collapse : undefined} />
              {isMobile && (
                <IconButton
                  icon={PanelLeftClose}
                  label={t('common.collapse')}
                  tooltip={null}
                  isMirrored
                  onClick={collapse}
                />
              )}
            </div>
            {children}
          </div>
        </div>
        {!isMobile &&
          createDragHandle({
            label: t('common.sidebar'),
            className: styles.handle,
            linePlacement: 'start',
            lineClassName: styles.line,
          })}
      </aside>
    </>
  );
}
