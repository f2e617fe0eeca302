import { clsx } from 'clsx';
import { Stethoscope } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { useTalkToButler } from '../../../state/assistants/talk-to-butler.ts';
import { FeedbackButton } from '../../feedback/FeedbackButton.tsx';
import card from '../parts/card.module.css';
import styles from './tips.module.css';

/** The ways on from an error: to the butler at once, or first to the dialog that adds words and a screenshot. */
export function ButlerDiagnoseButton({ errorText }: { errorText: string }) {
  const { t } = useTranslation();
  const talkToButler = useTalkToButler();
  const ask = () =>
    talkToButler({ prompt: t('settings.talkToButler.prompt.diagnoseChatError', { error: errorText.trim() }) });
  return (
    <div className={clsx(card.actions, styles.end)}>
      <Button size="small" shape="round" icon={<Stethoscope size={14} />} onClick={ask}>
        {t('settings.talkToButler.solveWithButler')}
      </Button>
      <FeedbackButton module="conversation-session" />
    </div>
  );
}
