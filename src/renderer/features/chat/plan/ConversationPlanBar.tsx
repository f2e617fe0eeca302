/*
 * Shows the steps of the running plan in a bar that folds, with the number of completed ones. The
 * latest plan row comes from the message store through a selector, and getRunningPlanEntries keeps
 * its entries only while the turn they belong to runs. Whether the bar is unfolded is the one
 * state kept here.
 */
import { clsx } from 'clsx';
import { ChevronDown, Circle, CircleCheck } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../../../base/language/format.ts';
import { findDirection } from '../../../base/values/text.ts';
import { useMessageSelector } from '../../../state/messages/use-messages.ts';
import { getChatSurfaceWidthClass } from '../../message-list/chat-surface.ts';
import styles from './ConversationPlanBar.module.css';
import { getLatestPlanMessage, getRunningPlanEntries } from './latest-plan.ts';

/** The plan of the turn that runs. */
export function ConversationPlanBar(turn: { isProcessing: boolean; activeTurnId: string | null }) {
  const { t, i18n } = useTranslation();
  // This outlasts the moments when the bar renders nothing, so a bar folded in one turn is still
  // folded in the next while the component stays mounted.
  const [isExpanded, setExpanded] = useState(true);
  const entries = getRunningPlanEntries(useMessageSelector(getLatestPlanMessage), turn);
  // The return has to follow the hooks, since React needs the same hooks on each render.
  if (entries.length === 0) return null;
  // Any status but 'completed' counts as open. Both numbers are formatted for the language before
  // they enter the translated text.
  const completed = formatNumber(entries.filter(({ status }) => status === 'completed').length, i18n.language);
  const total = formatNumber(entries.length, i18n.language);

  // Entries are keyed by position, since two steps may have the same text. Each step gets the
  // direction of its own text.
  return (
    <section className={clsx(getChatSurfaceWidthClass(), styles.bar)} aria-label={t('conversation.planBar.title')}>
      <button
        type="button"
        className={styles.header}
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
      >
        <ChevronDown
          size={16}
          className={styles.chevron}
          role="img"
          aria-label={t(isExpanded ? 'conversation.planBar.collapse' : 'conversation.planBar.expand')}
        />
        <span className={styles.title}>{t('conversation.planBar.title')}</span>
        <span>{t('conversation.planBar.progress', { completed, total })}</span>
      </button>
      {isExpanded && (
        <ol className={styles.entries}>
          {[...entries.entries()].map(([position, { content, status }]) => (
            <li key={position} className={styles.entry} data-status={status}>
              {status === 'completed' ? <CircleCheck size={16} aria-hidden /> : <Circle size={16} aria-hidden />}
              <span dir={findDirection(content)}>{content}</span>
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}
