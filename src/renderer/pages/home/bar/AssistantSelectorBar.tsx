import { clsx } from 'clsx';
import { ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { MenuNote } from '../../../base/menus/menu.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { KestInlineSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { useManagedAgents } from '../../../state/agents/agent-runtime-catalog.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { sortAssistantsByOrder, useAssistantOrder } from '../../../state/assistants/assistant-order.ts';
import styles from './AssistantSelectorBar.module.css';
import { matchesAssistantSearch, needsSearch, splitAssistants } from './bar-layout.ts';
import { useOverflowPanel } from './use-overflow-panel.ts';
import { LABEL_MAX_WIDTH_PX, usePillCount } from './use-pill-count.ts';

interface AssistantSelectorBarProps {
  assistants: Assistant[];
  selectedAssistantId: string | undefined;
  localeKey: string;
  onSelectAssistant(id: string): void;
}

/** As many assistants as fit, and a panel with the others. */
export function AssistantSelectorBar({
  assistants,
  selectedAssistantId,
  localeKey,
  onSelectAssistant,
}: AssistantSelectorBarProps) {
  const { t } = useTranslation();
  const bar = useRef<HTMLDivElement>(null);
  const agents = useManagedAgents();
  const [query, setQuery] = useState('');

  const nameOf = ({ name, name_i18n }: Assistant) => name_i18n?.[localeKey] || name;
  const ordered = sortAssistantsByOrder(assistants, useAssistantOrder());
  const { limit, count } = usePillCount(bar, [selectedAssistantId, ...ordered.map(nameOf)].join());
  const { shown, hidden } = splitAssistants(ordered, count, selectedAssistantId);
  const panel = useOverflowPanel(bar, hidden.length > 0);

  const hasSearch = needsSearch(hidden.length, limit);
  const agentOf = ({ agent_id }: Assistant) => agents.find(({ id }) => id === agent_id);
  const found = hidden.filter((one) => !hasSearch || matchesAssistantSearch(one, agentOf(one), localeKey, query));

  const renderPill = (assistant: Assistant) => (
    <button
      key={assistant.id}
      type="button"
      className={styles.pill}
      aria-pressed={assistant.id === selectedAssistantId}
      onClick={() => {
        panel.close();
        onSelectAssistant(assistant.id);
      }}
    >
      <AssistantAvatar assistant={assistant} shape="bare" imageFit="contain" size={20} />
      <EllipsisText dir="auto" data-label style={{ maxInlineSize: LABEL_MAX_WIDTH_PX }}>
        {nameOf(assistant)}
      </EllipsisText>
    </button>
  );

  return (
    <div ref={bar} className={styles.bar}>
      {shown.length > 0 && (
        <fieldset className={styles.group} aria-label={t('guid.selectAssistantHint')} {...panel.hoverProps}>
          <div className={styles.pills} data-pills>
            {shown.map(renderPill)}
            {hidden.length > 0 && (
              <button type="button" className={clsx(styles.pill, styles.more)} {...panel.moreProps}>
                {t('common.more')}
                <ChevronDown size={14} aria-hidden />
              </button>
            )}
          </div>
          {panel.isOpen && (
            <div className={styles.panel} data-panel>
              {hasSearch && (
                <KestInlineSearchInput
                  value={query}
                  onChange={setQuery}
                  placeholder={t('team.create.searchPlaceholder')}
                />
              )}
              {found.length === 0 && <MenuNote>{t('settings.assistantNoMatch')}</MenuNote>}
              <div className={styles.grid} style={{ gridTemplateColumns: `repeat(${limit}, minmax(0, 1fr))` }}>
                {found.map(renderPill)}
              </div>
            </div>
          )}
        </fieldset>
      )}
    </div>
  );
}
