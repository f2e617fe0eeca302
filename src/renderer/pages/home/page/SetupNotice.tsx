import { CircleAlert, Info } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { Button } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';
import { useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { useModelProviderList } from '../../../state/models/model-providers.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import { findMissingSetup } from './missing-setup.ts';
import styles from './SetupNotice.module.css';

/** Says what is missing for a conversation, and leads there. */
export function SetupNotice({ assistant, choices }: { assistant?: Assistant; choices: GuidChoices }) {
  const { agent, managedRefusal, isLoadingModels } = choices;
  const { commercial } = useAuth();
  const { t } = useTranslation();
  const navigate = useNavigate();
  const assistants = useAssistantList();
  const models = useModelProviderList();
  const lacksModel = models.providers.length === 0;

  // What could not be read is not known to be missing.
  const unread = !assistant
    ? assistants
    : (commercial || isKestrixAssistant(assistant)) && lacksModel
      ? models
      : undefined;
  if (unread?.error) {
    return (
      <div className={styles.notice} role="alert">
        <CircleAlert className={styles.failure} aria-hidden />
        <p>{`${t('common.error')}: ${getErrorMessage(unread.error)}`}</p>
        <Button onClick={unread.retry}>{t('common.retry')}</Button>
      </div>
    );
  }

  // Nothing in the settings puts an account's models or its Codex right.
  if (commercial) {
    if (!managedRefusal || isLoadingModels || unread?.isLoading) return null;
    return (
      <div className={styles.notice} role="status">
        <Info className={styles.hint} aria-hidden />
        <p>{t(managedRefusal)}</p>
      </div>
    );
  }

  if (unread?.isLoading) return null;
  const hasOthers = assistants.assistants.some(({ enabled }) => enabled !== false);
  const missing = findMissingSetup(assistant, agent, { lacksModel, hasOthers });
  if (!missing) return null;
  const { action } = missing;
  return (
    <div className={styles.notice} role="status">
      <Info className={styles.hint} aria-hidden />
      <p>{t(missing.textKey, { name: agent?.name })}</p>
      {action && (
        <Button type="primary" onClick={() => navigate(action.path)}>
          {t(action.textKey)}
        </Button>
      )}
    </div>
  );
}
