/*
 * Holds the two catalogue tabs, the person's own assistants and the official ones, both drawn as
 * grids of cards under a filter line. Each pane gets a list already narrowed by the search,
 * applies its own enabled/disabled filter on top, then groups or sorts what is left. The filter is
 * state of the pane, so the two tabs don't share it. Which text or invitation an empty pane shows
 * depends on whether a search or a filter emptied it.
 */
import { ListFilter } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { Button } from '../../../base/kit/index.ts';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { EmptyState } from '../../../base/widgets/states.tsx';
import { filterAssistantsByState, groupAssistants } from '../../../state/assistants/assistant-helpers.ts';
import { useTalkToButler } from '../../../state/assistants/talk-to-butler.ts';
import { AssistantCard } from './AssistantCard.tsx';
import styles from './list.module.css';
import { type AssistantActions, useFirstScreenFirst } from './parts.tsx';

/**
 * Each value does double duty: it goes to `filterAssistantsByState` and ends the translation key
 * of its label. A new one needs both.
 */
const ASSISTANT_FILTERS = ['all', 'enabled', 'disabled'];

type GridProps = AssistantActions & { assistants: Assistant[] };
/**
 * `searchActive` has to be told apart from the list, since an empty list alone doesn't say whether
 * the search emptied it.
 */
type PaneProps = GridProps & { searchActive: boolean };

export function MyAssistantsPane({
  assistants,
  searchActive,
  onGoOfficial,
  ...actions
}: PaneProps & { onGoOfficial(): void }) {
  const { t } = useTranslation();
  const talkToButler = useTalkToButler();
  const [filter, setFilter] = useState('all');
  // Filtering comes before grouping, so the counts in the section headings follow the filter and
  // the search, unlike those on the tabs.
  const { createdAssistants, cliAssistants } = groupAssistants(filterAssistantsByState(assistants, filter));
  // Having created nothing is only certain when neither filter nor search hides anything. With
  // 'disabled' chosen, an empty group may just mean that all are enabled. CLI assistants don't
  // matter here: with three of them and none created, the invitation still shows above their
  // section.
  const invitesToCreate = createdAssistants.length === 0 && filter === 'all' && !searchActive;
  return (
    <div className={styles.pane}>
      <FilterLine hint={t('settings.myAssistantsHintShort')} filter={filter} onChange={setFilter} />
      {searchActive && createdAssistants.length + cliAssistants.length === 0 && (
        <EmptyState text={t('settings.assistantNoMatch')} />
      )}
      {(invitesToCreate || createdAssistants.length > 0) && (
        <AssistantSectionHeader
          title={t('settings.assistantGroupCreated')}
          count={createdAssistants.length}
          colour="var(--primary)"
        />
      )}
      {invitesToCreate && (
        <div className={styles.invitation}>
          <h3>{t('settings.customEmptyTitle')}</h3>
          <p className={styles.hint}>{t('settings.customEmptyBody')}</p>
          <div className={styles.buttons}>
            <Button
              type="primary"
              onClick={() => talkToButler({ prompt: t('settings.talkToButler.prompt.createAssistant') })}
            >
              {t('settings.customEmptyCreate')}
            </Button>
            <Button onClick={onGoOfficial}>{t('settings.customEmptyBrowseOfficial')}</Button>
          </div>
        </div>
      )}
      <CardGrid assistants={createdAssistants} {...actions} />
      {cliAssistants.length > 0 && (
        <AssistantSectionHeader
          title={t('settings.assistantGroupCli')}
          count={cliAssistants.length}
          colour="var(--warning)"
        />
      )}
      <CardGrid assistants={cliAssistants} {...actions} />
    </div>
  );
}

export function OfficialAssistantsPane({ assistants, searchActive, ...actions }: PaneProps) {
  const { t } = useTranslation();
  const [filter, setFilter] = useState('all');
  // `sort` works in place, so it must come after a `filter`, whose new array keeps the parent's
  // list untouched. Lower `sort_order` comes first (2 before 10), and equal values keep their
  // incoming order.
  const official = filterAssistantsByState(assistants, filter)
    .filter(({ source }) => source === 'builtin')
    .sort((a, b) => a.sort_order - b.sort_order);
  return (
    <div className={styles.pane}>
      <FilterLine hint={t('settings.officialAssistantsHintShort')} filter={filter} onChange={setFilter} />
      {official.length === 0 && (
        <EmptyState text={t(searchActive ? 'settings.assistantNoMatch' : 'settings.assistantsEmpty')} />
      )}
      <CardGrid assistants={official} {...actions} />
    </div>
  );
}

/**
 * `place` counts from 0 within each grid, so the created and the CLI cards in one pane are
 * numbered separately.
 */
function CardGrid({ assistants, ...actions }: GridProps) {
  const shown = useFirstScreenFirst(assistants);
  // Has to stay below the hook, which must run on every render, even when the list goes from empty
  // to filled.
  if (shown.length === 0) return null;
  return (
    <ul className={styles.grid}>
      {shown.map((assistant, place) => (
        <AssistantCard key={assistant.id} {...{ assistant, place }} {...actions} />
      ))}
    </ul>
  );
}

/**
 * Keeps nothing itself: the pane holds the filter, and the button shows the current choice as its
 * label.
 */
function FilterLine({ hint, filter, onChange }: { hint: string; filter: string; onChange(filter: string): void }) {
  const { t } = useTranslation();
  const label = t(`settings.assistantFilter.${filter}`);
  return (
    <div className={styles.filterLine}>
      <p className={styles.hint}>{hint}</p>
      <Popup
        label={label}
        side="bottom"
        align="end"
        renderTrigger={(trigger) => (
          <Button {...trigger} size="small" icon={<ListFilter size={14} />}>
            {label}
          </Button>
        )}
      >
        {(closing) =>
          ASSISTANT_FILTERS.map((one) => (
            <MenuItem key={one} isChecked={one === filter} onClick={closing(() => onChange(one))}>
              {t(`settings.assistantFilter.${one}`)}
            </MenuItem>
          ))
        }
      </Popup>
    </div>
  );
}

/**
 * A count of 0 is left out, as happens above the invitation to create. Others are written in the
 * way of the language, so 1234 reads "1,234" in English and "1.234" in German.
 */
function AssistantSectionHeader({ title, count, colour }: { title: string; count: number; colour: string }) {
  const { i18n } = useTranslation();
  return (
    <h2 className={styles.section}>
      <span className={styles.bar} style={{ background: colour }} />
      {title}
      {count > 0 && <span className={styles.tag}>{count.toLocaleString(i18n.language)}</span>}
    </h2>
  );
}
