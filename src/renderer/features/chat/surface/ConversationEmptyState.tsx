import { Bot } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { CurrentColorImage } from '../../../base/widgets/CurrentColorImage.tsx';
import type { LogoFields } from '../../../state/agents/avatar.ts';
import { classifyAvatarValue } from '../../../state/agents/avatar.ts';
import { resolveAgentAvatar, useAgentLogos } from '../../../state/agents/logos.ts';
import styles from './ConversationEmptyState.module.css';

interface ConversationEmptyStateProps {
  name: string | undefined;
  backend: string;
  /** The first message comes from a scheduled task, as soon as the agent has started. */
  awaits?: 'start' | 'message';
  /** Without an assistant, the backend's logo is shown. */
  assistant: LogoFields | null;
}

export function ConversationEmptyState({ name, backend, awaits, assistant }: ConversationEmptyStateProps) {
  const { t } = useTranslation();
  const logos = useAgentLogos();
  const agent = name?.trim() || t('common.aiAssistant');
  const avatar = assistant ? classifyAvatarValue(assistant.logo) : resolveAgentAvatar(logos, { backend });

  return (
    <div className={styles.state} data-testid="single-chat-empty-state">
      <div className={styles.logo} aria-hidden>
        {avatar.kind === 'emoji' ? (
          avatar.value
        ) : (
          <CurrentColorImage
            src={avatar.kind === 'image' ? avatar.value : undefined}
            alt=""
            className={styles.image}
            fallback={<Bot size={48} className={styles.placeholder} />}
          />
        )}
      </div>
      <p className={styles.name} dir="auto">
        {agent}
      </p>
      {awaits === 'start' && (
        <p className={styles.greeting} role="status">
          {t('acp.status.connecting', { agent })}
        </p>
      )}
      {!awaits && (
        <p className={styles.greeting} data-testid="single-chat-empty-state-greeting">
          {t('conversation.emptyState.greeting')}
        </p>
      )}
    </div>
  );
}
