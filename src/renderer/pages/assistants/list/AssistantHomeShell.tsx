/*
 * Puts together the assistants page: a header with search, creation and three tabs, and below it
 * the pane of the chosen tab. The search text lives here, so it outlasts a change of tab, while
 * the tab itself belongs to the parent and changes through `onTabChange`. The list is filtered by
 * the search once and handed to the panes, but the numbers on the tabs come from the unfiltered
 * list.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { Page } from '../../../base/widgets/Page.tsx';
import { SettingsPageHeader } from '../../../features/settings-frame/SettingsPageHeader.tsx';
import { TalkToButlerButton } from '../../../features/settings-frame/TalkToButlerButton.tsx';
import { MyAssistantsPane, OfficialAssistantsPane } from './catalogue-panes.tsx';
import { EnabledAssistantsList } from './EnabledAssistantsList.tsx';
import styles from './list.module.css';
import type { AssistantActions } from './parts.tsx';
import { matchesSearch } from './texts.ts';

/**
 * 'mine' and 'official' split the list by source without overlap; 'enabled' cuts across both, so
 * the three counts don't add up to the total.
 */
export type AssistantTab = 'enabled' | 'mine' | 'official';

interface AssistantHomeShellProps extends AssistantActions {
  assistants: Assistant[];
  assistantOrder: string[];
  tab: AssistantTab;
  /** Stands in place of the tab while there is no list. */
  placeholder: ReactNode;
  onTabChange(tab: AssistantTab): void;
  onCreate(): void;
  onReorderEnabled(movedId: string, targetId: string): void;
}

export function AssistantHomeShell(props: AssistantHomeShellProps) {
  // What is left in `actions` goes to the panes untouched and from there to each row or card, the
  // `localeKey` included.
  const { assistants, assistantOrder, tab, placeholder, onTabChange, onCreate, onReorderEnabled, ...actions } = props;
  const { t, i18n } = useTranslation();
  const isMobile = useIsMobile();
  const [search, setSearch] = useState('');
  // The search field isn't drawn on mobile, so text typed before the layout changed must not go on
  // filtering with no way to clear it. Otherwise "  Code " becomes "code", and spaces alone count
  // as no search.
  const query = isMobile ? '' : search.trim().toLowerCase();
  const pane = {
    ...actions,
    assistants: assistants.filter((one) => matchesSearch(one, i18n.language, query)),
    searchActive: query !== '',
  };
  // Undefined while a placeholder stands in, so that a list that isn't there yet doesn't pass for
  // one with 0 entries.
  const count = (belongs: (assistant: Assistant) => boolean) =>
    placeholder ? undefined : assistants.filter(belongs).length;
  // These are only elements; the one picked by `tab` is mounted. Leaving a tab drops the state
  // inside its pane, such as the chosen filter.
  const panes = {
    enabled: <EnabledAssistantsList {...pane} assistantOrder={assistantOrder} onReorder={onReorderEnabled} />,
    mine: <MyAssistantsPane {...pane} onGoOfficial={() => onTabChange('official')} />,
    official: <OfficialAssistantsPane {...pane} />,
  };
  return (
    <Page>
      <SettingsPageHeader
        title={t('settings.assistants')}
        description={t('settings.assistantHomeLeadShort')}
        actions={
          <>
            {!isMobile && (
              <KestSearchInput
                className={styles.search}
                value={search}
                onChange={setSearch}
                placeholder={t('settings.searchAssistants')}
              />
            )}
            <TalkToButlerButton
              label={t('settings.createAssistant')}
              prompt={t('settings.talkToButler.prompt.createAssistant')}
              manualLabel={t('settings.talkToButler.createManually')}
              onManual={onCreate}
            />
          </>
        }
        tabs={[
          {
            key: 'enabled',
            label: t('settings.assistantSectionEnabled'),
            count: count((one) => one.enabled !== false),
          },
          { key: 'mine', label: t('settings.assistantTabMine'), count: count((one) => one.source !== 'builtin') },
          {
            key: 'official',
            label: t('settings.assistantTabOfficial'),
            count: count((one) => one.source === 'builtin'),
          },
        ]}
        activeTab={tab}
        onTabChange={onTabChange}
      />
      {placeholder || panes[tab]}
    </Page>
  );
}
