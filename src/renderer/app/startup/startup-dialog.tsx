/*
 * Opens the error dialog for a failed start and gives it the one action that its kind allows. The
 * traits in `STARTUP_DIALOG_KINDS` choose between a footer that rebuilds the database, one that
 * restarts the application, and none. Description and detail arrive translated from the caller,
 * while title and hint are looked up here. Both footers are components because they need hooks of
 * their own, the rebuild one to show its progress.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getHostApi } from '../../../common/host-interface.ts';
import { Button, type DialogHandle, dialog, toast } from '../../base/kit/index.ts';
import { i18n } from '../../base/language/i18n.ts';
import { STARTUP_DIALOG_KINDS, STARTUP_TEXTS, type StartupDialogKind } from './failures.ts';
import styles from './startup.module.css';

/**
 * Fixed to one section, as that is the one kind that offers a rebuild.
 */
const REBUILD_TEXTS = `${STARTUP_TEXTS}.recoverableDatabaseCorruption`;

/** A dialog that the person cannot close; only its handle can. */
export function openStartupDialog(
  description: string,
  kind: StartupDialogKind = 'incomplete_installation',
  detail?: string,
): DialogHandle {
  const { section, hasHint, offersRebuild, offersRestart } = STARTUP_DIALOG_KINDS[kind];
  // A kind with a hint of its own ignores the `detail` that was passed.
  const hint = hasHint ? i18n.t(`${STARTUP_TEXTS}.${section}.diagnosticsHint`) : detail;
  return dialog.error({
    title: i18n.t(`${STARTUP_TEXTS}.${section}.title`),
    content: (
      <>
        <p>{description}</p>
        {hint && <p className={styles.hint}>{hint}</p>}
      </>
    ),
    footer: offersRebuild ? <RebuildFooter /> : offersRestart ? <RestartFooter /> : null,
    width: 520,
    keyboard: false,
  });
}

function RestartFooter() {
  const { t } = useTranslation();

  function restart(): void {
    // Restarts without asking. It is both what `leaveApplication` receives to carry out and what
    // runs when the question cannot be loaded or fails.
    const { invoke } = ipcBridge.application.restart;
    // In an incomplete installation, the question itself may be what is missing.
    import('../../base/forms/unsaved.ts')
      .then(({ leaveApplication }) => leaveApplication(invoke))
      .catch(() => invoke());
  }

  return (
    <div className={styles.footer}>
      <Button type="primary" onClick={restart}>
        {t('common.tray.restart')}
      </Button>
    </div>
  );
}

function RebuildFooter() {
  const { t } = useTranslation();
  const [isRebuilding, setRebuilding] = useState(false);

  /** On success the button stays busy: the host reloads the window. */
  async function rebuild(): Promise<void> {
    setRebuilding(true);
    try {
      // A host without this function is treated like a failed rebuild, so the person gets the same
      // message instead of a button that does nothing.
      const recover = getHostApi()?.recoverCorruptedDatabase;
      if (!recover) throw new Error('The host offers no database recovery');
      await recover();
    } catch (error) {
      console.error('Failed to rebuild the database:', error);
      toast.error(t(`${REBUILD_TEXTS}.rebuildFailed`));
      // Frees the button for another try. Success does not come by here.
      setRebuilding(false);
    }
  }

  function confirm(): void {
    dialog.confirm({
      title: t(`${REBUILD_TEXTS}.confirmDialog.title`),
      content: t(`${REBUILD_TEXTS}.confirmDialog.content`),
      okText: t(`${REBUILD_TEXTS}.confirmDialog.okText`),
      cancelText: t(`${REBUILD_TEXTS}.confirmDialog.cancelText`),
      okButtonProps: { danger: true },
      // The promise is dropped on purpose: `rebuild` handles its own errors, and its progress
      // shows on the footer's button, not in the confirmation.
      onOk: () => void rebuild(),
    });
  }

  return (
    <div className={styles.footer}>
      <Button danger className={styles.rebuild} loading={isRebuilding} onClick={confirm}>
        {t(`${REBUILD_TEXTS}.confirmRebuild`)}
      </Button>
    </div>
  );
}
