import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { describeFailure, type FatalStartupFailure } from './failures.ts';
import styles from './startup.module.css';
import { openStartupDialog } from './startup-dialog.tsx';

export function BackendStartupFailureScreen({ failure }: { failure: FatalStartupFailure }) {
  const { t } = useTranslation();
  const { kind, description, detail } = describeFailure(failure, (key, values) => t(key, values));
  useEffect(() => openStartupDialog(description, kind, detail).destroy, [description, kind, detail]);
  return <div className={styles.screen} />;
}
