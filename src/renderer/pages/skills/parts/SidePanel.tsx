import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { focusFirstField } from '../../../base/keyboard/focus.ts';
import { Drawer } from '../../../base/kit/index.ts';
import { StepBack } from '../../../base/navigation/StepBack.tsx';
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
  // The kit gives the focus back only after closing, not when it is taken off the page.
  const [opener] = useState(document.activeElement);
  useEffect(() => () => (opener instanceof HTMLElement ? opener.focus({ preventScroll: true }) : undefined), [opener]);
  return (
    <Drawer
      open
      title={title}
      placement={i18n.dir() === 'rtl' ? 'left' : 'right'}
      size={`min(${widthPx}px, 100vw - 32px)`}
      closable={!isBusy && { placement: 'end' }}
      footer={<div className={styles.buttons}>{buttons}</div>}
      // The second click of a double one that has opened it lands beside it.
      onClose={({ detail }) => isBusy || detail > 1 || onClose()}
    >
      <StepBack onBack={() => isBusy || onClose()} />
      <div ref={focusFirstField} className={styles.stack}>
        {children}
      </div>
    </Drawer>
  );
}
