import { Plus } from 'lucide-react';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Tooltip } from '../../base/kit/index.ts';
import { MenuNote } from '../../base/menus/menu.tsx';
import { type Closing, Popup } from '../../base/menus/Popup.tsx';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { KestInlineSearchInput, KestSearchInput } from '../../base/widgets/KestSearchInput.tsx';
import { Spinner } from '../../base/widgets/Spinner.tsx';
import { AssistantAvatar } from '../../state/assistants/AssistantAvatar.tsx';
import type { TeamAssistantOption } from './assistant-options.ts';
import styles from './TeamAssistantPicker.module.css';

interface TeamAssistantPickerProps {
  assistants: readonly TeamAssistantOption[];
  onSelect(option: TeamAssistantOption): void;
  /** It is being added; no other can be chosen meanwhile. */
  pendingAssistantId?: string;
  searchVariant?: 'default' | 'inline';
}

export function TeamAssistantPicker({
  assistants,
  onSelect,
  pendingAssistantId,
  searchVariant,
}: TeamAssistantPickerProps) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  if (assistants.length === 0) return <MenuNote>{t('team.create.noSupportedAgents')}</MenuNote>;
  const found = assistants.filter(({ name }) => name.toLowerCase().includes(query.trim().toLowerCase()));
  const Search = searchVariant === 'inline' ? KestInlineSearchInput : KestSearchInput;

  return (
    <>
      <Search
        value={query}
        onChange={setQuery}
        placeholder={t('team.create.searchPlaceholder')}
        className={styles.search}
      />
      <div className={styles.list} data-scrolls>
        {found.length === 0 && <MenuNote>{t('team.create.noSearchResults')}</MenuNote>}
        {found.map((option) => {
          const isBlocked = option.team_selectable === false;
          const reason = option.team_block_reason || t('settings.assistantTeamUnsupported');
          return (
            <Tooltip key={option.id} title={isBlocked ? reason : undefined} arrow={false} trigger={['hover', 'focus']}>
              <button
                type="button"
                className={styles.option}
                aria-disabled={isBlocked}
                onClick={() => !isBlocked && !pendingAssistantId && onSelect(option)}
              >
                <AssistantOptionLabel assistant={option} />
                {option.id === pendingAssistantId ? <Spinner /> : <Plus aria-hidden />}
              </button>
            </Tooltip>
          );
        })}
      </div>
    </>
  );
}

interface PopoverProps extends Pick<ComponentProps<typeof Popup>, 'renderTrigger' | 'isDisabled'> {
  assistants: readonly TeamAssistantOption[];
  pendingAssistantId?: string;
  onSelect(option: TeamAssistantOption, close: () => void): void;
  subtitle?: string;
  renderFooter?(closing: Closing): ReactNode;
}

export function TeamAssistantPickerPopover({
  renderTrigger,
  isDisabled,
  onSelect,
  subtitle,
  renderFooter,
  ...picker
}: PopoverProps) {
  const title = useTranslation().t('team.addMember.title');
  return (
    <Popup
      label={title}
      kind="dialog"
      side="bottom"
      align="end"
      className={styles.panel}
      {...{ renderTrigger, isDisabled }}
    >
      {(closing) => (
        <>
          {subtitle && (
            <header className={styles.note}>
              <h3>{title}</h3>
              {subtitle}
            </header>
          )}
          <TeamAssistantPicker
            {...picker}
            searchVariant="inline"
            onSelect={(option) =>
              onSelect(
                option,
                closing(() => {}),
              )
            }
          />
          {renderFooter && <footer className={styles.note}>{renderFooter(closing)}</footer>}
        </>
      )}
    </Popup>
  );
}

export function AssistantOptionLabel({ assistant }: { assistant: TeamAssistantOption }) {
  return (
    <span className={styles.label}>
      <AssistantAvatar assistant={assistant} shape="bare" imageFit="contain" size={20} />
      <EllipsisText>{assistant.name}</EllipsisText>
    </span>
  );
}
