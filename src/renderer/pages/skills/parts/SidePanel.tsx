import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Drawer } from '../../../base/kit/index.ts';
import styles from './parts.module.css';

interface SidePanelProps {
  title: string;
  widthPx: number;
  /** It cannot be closed meanwhile. */
  isBusy: boolean;
  buttons: ReactNode;
  onClose(): void;
  children: ReactNode;
}

/** Lies over the page for as long as it is mounted. */
export function SidePanel({ title, widthPx, isBusy, buttons, onClose, children }: SidePanelProps) {
  const { i18n } = useTranslation();
  return (
    <Drawer
      open
      title={title}
      placement={i18n.dir() === 'rtl' ? 'left' : 'right'}
      size={`min(${widthPx}px, 100vw - 32px)`}
      closable={!isBusy && { placement: 'end' }}
      footer={<div className={styles.buttons}>{buttons}</div>}
      onClose={() => isBusy || onClose()}
    >
      <div className={styles.stack}>{children}</div>
    </Drawer>
  );
}
