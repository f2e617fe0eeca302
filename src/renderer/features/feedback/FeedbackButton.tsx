/*
 * Renders a small text button that opens the feedback dialog for a given module and asks for a
 * picture of the window each time. A failed opening goes to the shared failure handler, as nobody
 * awaits the promise of a click.
 */
import { MessageSquareWarning } from 'lucide-react';
import type { MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../base/kit/index.ts';
import { type FeedbackOpenOptions, logOpeningFailure, useFeedback } from './use-feedback.ts';

interface FeedbackButtonProps {
  module: string;
  feedbackTags?: FeedbackOpenOptions['tags'];
  feedbackExtra?: FeedbackOpenOptions['extra'];
  className?: string;
}

/** Stands beside a failure. */
export function FeedbackButton({ module, feedbackTags: tags, feedbackExtra: extra, className }: FeedbackButtonProps) {
  const { t } = useTranslation();
  const { openFeedback } = useFeedback();

  function open(event: MouseEvent): void {
    // A clickable element around the button must not take the click as its own.
    event.stopPropagation();
    openFeedback({ module, autoScreenshot: true, tags, extra }).catch(logOpeningFailure);
  }

  return (
    <Button type="text" size="small" className={className} icon={<MessageSquareWarning size={14} />} onClick={open}>
      {t('settings.oneClickFeedback')}
    </Button>
  );
}
