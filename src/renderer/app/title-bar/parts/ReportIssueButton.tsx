/*
 * Opens the feedback form from the title bar, asking for an automatic screenshot; if opening
 * fails, the error goes to `logOpeningFailure`.
 */
import { MessageSquareWarning } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { getFeedbackModuleForRoute } from '../../../features/feedback/route.ts';
import { logOpeningFailure, useFeedback } from '../../../features/feedback/use-feedback.ts';
import styles from '../TitleBar.module.css';

export function ReportIssueButton() {
  const { t } = useTranslation();
  const { openFeedback } = useFeedback();
  // Worked out from the current route on each render, so the report names the module of the page
  // it was opened from.
  const module = getFeedbackModuleForRoute(useLocation().pathname);
  return (
    <IconButton
      size="bar"
      className={styles.reportIssue}
      icon={MessageSquareWarning}
      label={t('conversation.welcome.quickActionFeedback')}
      onClick={() => openFeedback({ autoScreenshot: true, module }).catch(logOpeningFailure)}
    />
  );
}
