import { CircleArrowUp, Minus, TriangleAlert, X } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getHostApi } from '../../../common/host-interface.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { createUpdateController, type UpdateActions } from './controller.ts';
import { InstallFailureNote } from './parts/InstallFailureNote.tsx';
import { ProgressRing } from './parts/ProgressRing.tsx';
import { UpdateButtons } from './parts/UpdateButtons.tsx';
import { UpdateStatusBody } from './parts/UpdateStatusBody.tsx';
import styles from './parts/updates.module.css';
import type { UpdateModalState } from './state.ts';

const ReleaseLog = lazyView(() => import('./parts/ReleaseLog.tsx'), 'ReleaseLog');

/** A card in the window's corner, which never takes the focus from the person's work. */
export function UpdateModal() {
  const { state, actions } = useUpdateModalController();
  const [isLogOpen, setLogOpen] = useState(false);
  if (!state.visible) return null;
  if (state.presentation === 'mini') return <ProgressRing state={state} onClick={actions.restore} />;
  return (
    <>
      <UpdateCard state={state} actions={actions} onOpenLog={() => setLogOpen(true)} />
      <LazyBoundary onClose={() => setLogOpen(false)}>
        {isLogOpen && (
          <ReleaseLog state={state} onOpenPage={actions.openReleasePage} onClose={() => setLogOpen(false)} />
        )}
      </LazyBoundary>
    </>
  );
}

function useUpdateModalController() {
  const [{ store, start, actions }] = useState(() => createUpdateController(getHostApi()?.appVersion ?? ''));
  useEffect(start, []);
  return { state: useStore(store), actions };
}

interface UpdateCardProps {
  state: UpdateModalState;
  actions: UpdateActions;
  onOpenLog(): void;
}

function UpdateCard({ state, actions, onOpenLog }: UpdateCardProps) {
  const { t } = useTranslation();
  const titleId = useId();
  const isNotice = state.status === 'installer-last-failure';
  const Icon = isNotice ? TriangleAlert : CircleArrowUp;
  return (
    <section className={styles.card} aria-labelledby={titleId}>
      <header className={styles.header}>
        <Icon size={18} className={isNotice ? styles.warning : styles.primary} aria-hidden />
        <h2 id={titleId}>{t(isNotice ? 'update.installerLastFailure.title' : 'update.modalTitle')}</h2>
        {state.status === 'downloading' && (
          <>
            <IconButton icon={Minus} size="small" label={t('update.minimize')} onClick={actions.minimize} />
            <IconButton icon={X} size="small" label={t('update.cancel')} onClick={actions.cancelDownload} />
          </>
        )}
        {/* These two have no "Later", and would else cover the corner for as long as the feed is away. */}
        {(isNotice || state.status === 'error') && (
          <IconButton icon={X} size="small" label={t('common.close')} onClick={actions.dismiss} />
        )}
      </header>
      <div className={styles.body} aria-live={state.status === 'downloading' ? 'off' : 'polite'}>
        <UpdateStatusBody state={state} onOpenLog={onOpenLog} />
        {state.installFailure && (state.status === 'available' || state.status === 'downloaded') && (
          <InstallFailureNote failure={state.installFailure} onViewLog={actions.viewInstallerLastFailureLog} />
        )}
      </div>
      <footer className={styles.buttons}>
        <UpdateButtons state={state} actions={actions} />
      </footer>
    </section>
  );
}
