/*
 * Shows one line on the state of an agent's connection: a coloured dot, the agent's name and a
 * translated sentence. An `error` status also brings the button that hands this line to the
 * butler. A `disconnected` status draws nothing.
 */
import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '../../../../common/records/message.ts';
import card from '../parts/card.module.css';
import { StatusDot, type Tone } from '../parts/marks.tsx';
import { ButlerDiagnoseButton } from './ButlerDiagnoseButton.tsx';
import styles from './tips.module.css';

/**
 * Doubles as the list of statuses with a sentence of their own: one missing here gets the
 * `unknown` text and the neutral tone.
 */
const TONES = new Map<string, Tone>([
  ['connecting', 'info'],
  ['connected', 'success'],
  ['authenticated', 'success'],
  ['session_active', 'success'],
  ['error', 'error'],
]);

export function AgentStatusCard({ message }: { message: ChatMessage<'agent_status'> }) {
  const { t } = useTranslation();
  const { status, backend = '', agent_name } = message.content;
  if (status === 'disconnected') return null;
  // Without an `agent_name`, the backend's first letter is raised: `abc` becomes `Abc`.
  const agent = agent_name || backend.charAt(0).toUpperCase() + backend.slice(1);
  const text = t(`acp.status.${TONES.has(status) ? status : 'unknown'}`, { agent });
  return (
    <div className={clsx(card.actions, styles.status)} role="status">
      <StatusDot tone={TONES.get(status) ?? 'neutral'} isBusy={status === 'connecting'} />
      <span className={styles.agent}>{agent}</span>
      <span className={card.secondary}>{text}</span>
      {status === 'error' && <ButlerDiagnoseButton errorText={`${agent}: ${text}`} />}
    </div>
  );
}
