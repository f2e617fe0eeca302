import { clsx } from 'clsx';
import type { FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Input } from '../../../base/kit/index.ts';
import { asText } from '../../../base/values/fields.ts';
import card from '../parts/card.module.css';
import { createBegunAnswer } from './begun-answer.ts';
import styles from './requests.module.css';

export const useReason = createBegunAnswer('', {
  key: 'orvel.refusal-reasons',
  read: (left) => asText(left) ?? '',
  toText: (reason) => reason,
});

interface RefusalReasonProps {
  requestId: string;
  onRefuse(reason: string): Promise<unknown>;
  onSend(request: () => Promise<unknown>): void;
}

/** Refuses a request, and says what the agent is to do instead. */
export function RefusalReason({ requestId, onRefuse, onSend }: RefusalReasonProps) {
  const { t } = useTranslation();
  const [reason, setReason, reply] = useReason(requestId);
  const isGiven = reason.trim() !== '';

  function onSubmit(event: FormEvent): void {
    event.preventDefault();
    if (isGiven) onSend(() => reply(() => onRefuse(reason)));
  }

  return (
    <form className={clsx(card.line, styles.reason)} onSubmit={onSubmit}>
      <Input
        value={reason}
        dir="auto"
        aria-label={t('messages.refuseWithReason')}
        placeholder={t('messages.refuseWithReason')}
        onChange={({ target }) => setReason(target.value)}
      />
      {isGiven && <Button htmlType="submit">{t('common.send')}</Button>}
    </form>
  );
}
