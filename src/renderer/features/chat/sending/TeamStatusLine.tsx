/*
 * Shows a team member's status text with a button for each action currently on offer.
 */
import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Button } from '../../../base/kit/index.ts';
import type { TeamRuntimeBinding } from '../team-binding.ts';
import styles from './ChatSendBox.module.css';

export function TeamStatusLine({ statusText, onRetryStart, held }: TeamRuntimeBinding) {
  const { t } = useTranslation();
  // The keys double as React keys and as the end of the translation key, so `retryStart` reads
  // `team.rezu.retryStart`. An action left undefined gets no button.
  const actions = { retryStart: onRetryStart, dropHeld: held?.drop, releaseHeld: held?.release };
  return (
    <p className={styles.status} role="status">
      <span>{statusText}</span>
      {Object.entries(actions).map(
        ([name, act]) =>
          act && (
            <Button key={name} size="small" onClick={() => void act().catch(toastFailure('common.failed'))}>
              {t(`team.rezu.${name}`)}
            </Button>
          ),
      )}
    </p>
  );
}
