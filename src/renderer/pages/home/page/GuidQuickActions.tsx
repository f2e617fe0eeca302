import { Globe, MessageSquareWarning } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { logOpeningFailure, useFeedback } from '../../../features/feedback/use-feedback.ts';
import styles from './GuidQuickActions.module.css';
import { useWebuiState, type WebuiState } from './webui-state.ts';

const STATE_TEXTS: Record<WebuiState, string> = {
  checking: 'settings.webui.starting',
  running: 'settings.webui.running',
  stopped: 'settings.webui.enable',
  error: 'settings.webui.operationFailed',
};

/** Round buttons that widen to their words under the pointer. */
export function GuidQuickActions() {
  return (
    <div className={styles.actions}>
      <ReportIssueAction />
      {isDesktopApp() && <WebuiAction />}
    </div>
  );
}

function ReportIssueAction() {
  const { t } = useTranslation();
  const { openFeedback } = useFeedback();
  return (
    <button type="button" className={styles.action} onClick={() => openFeedback().catch(logOpeningFailure)}>
      <MessageSquareWarning aria-hidden />
      <span>{t('conversation.welcome.quickActionFeedback')}</span>
    </button>
  );
}

function WebuiAction() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const state = useWebuiState();
  return (
    <button type="button" className={styles.action} data-state={state} onClick={() => navigate('/settings/webui')}>
      <Globe aria-hidden />
      <span>
        {t('settings.webui')} · {t(STATE_TEXTS[state])}
      </span>
    </button>
  );
}
