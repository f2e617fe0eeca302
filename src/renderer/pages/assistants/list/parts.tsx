import { useDeferredValue } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { Button, Switch } from '../../../base/kit/index.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { AgentLogo } from '../../../state/agents/AgentLogo.tsx';
import { getAssistantBackend } from '../../../state/agents/assistant-identity.ts';
import styles from './list.module.css';
import { localizedName } from './texts.ts';

const FIRST_SCREEN_COUNT = 18;

export interface AssistantActions {
  localeKey: string;
  onOpenDetail(assistant: Assistant): void;
  onDuplicate(assistant: Assistant): void;
  onDelete(assistant: Assistant): void;
  onToggleEnabled(assistant: Assistant, enabled: boolean): void;
  onStartChat(assistant: Assistant): void;
}

export interface AssistantItemProps extends AssistantActions {
  assistant: Assistant;
  /** In its list, from which switching may take it. */
  place: number;
}

/** What fills the screen is drawn at once, and the rest of a long list right after it. */
export function useFirstScreenFirst(assistants: Assistant[]): Assistant[] {
  return useDeferredValue(true, assistants.length <= FIRST_SCREEN_COUNT)
    ? assistants
    : assistants.slice(0, FIRST_SCREEN_COUNT);
}

/** A name whose hit area covers the whole row or card; the other controls lie above it. */
export function OpeningName({ assistant, localeKey, onOpenDetail }: AssistantItemProps) {
  return (
    <button type="button" className={styles.name} onClick={() => onOpenDetail(assistant)}>
      <EllipsisText dir="auto">{localizedName(assistant, localeKey)}</EllipsisText>
    </button>
  );
}

export function EnabledSwitch({ assistant, localeKey, place, onToggleEnabled }: AssistantItemProps) {
  const isOn = assistant.enabled !== false;
  const { onClick, ...state } = useArmed(place)(() => onToggleEnabled(assistant, !isOn));
  return (
    <Switch
      className={styles.control}
      aria-label={localizedName(assistant, localeKey)}
      checked={isOn}
      onChange={(_, event) => onClick(event)}
      {...state}
    />
  );
}

export function ChatButton({ assistant, onStartChat }: AssistantItemProps) {
  const { t } = useTranslation();
  if (assistant.enabled === false) return null;
  return (
    <Button size="small" className={styles.chat} onClick={() => onStartChat(assistant)}>
      {t('settings.assistantGoChat')}
    </Button>
  );
}

export function AssistantRuntimeBadge({ assistant }: { assistant: Assistant }) {
  const { t } = useTranslation();
  return (
    <span className={styles.runtime}>
      {t('settings.assistantRuntimeLabel')}
      <AgentLogo backend={getAssistantBackend(assistant)} />
    </span>
  );
}
