import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { DropdownSearchSection, MenuHeading, MenuItem } from '../../base/menus/menu.tsx';
import {
  filterModelGroups,
  findTypedModel,
  MODEL_SEARCH_THRESHOLD,
  type ModelEntry,
  type ModelGroup,
} from './model-menu.ts';

export interface RuntimeModelMenuProps {
  models?: ModelEntry[];
  /** Given in place of `models`. */
  groups?: ModelGroup[];
  currentModelId?: string | null;
  disabled?: boolean;
  onSelect(modelId: string): void;
}

export function RuntimeModelMenu({ models = [], groups, currentModelId, disabled, onSelect }: RuntimeModelMenuProps) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const all = groups ?? [{ key: '', models }];
  const shown = filterModelGroups(all, query);
  const typed = disabled ? undefined : findTypedModel(all, query);
  return (
    <DropdownSearchSection
      showSearch={all.flatMap((group) => group.models).length > MODEL_SEARCH_THRESHOLD}
      query={query}
      onQueryChange={setQuery}
      onEnter={() => typed && onSelect(typed.id)}
      placeholder={t('agent.model.searchPlaceholder')}
      searchTestId="runtime-selector-model-search"
      isEmpty={shown.length === 0}
      emptyText={t(query ? 'agent.model.noResults' : 'settings.noAvailableModels')}
    >
      {shown.map((group) => (
        <div key={group.key}>
          {group.title && <MenuHeading>{group.title}</MenuHeading>}
          {group.models.map(({ id, label, description }) => (
            <MenuItem
              key={id}
              title={description}
              isChecked={id === currentModelId}
              disabled={disabled}
              onClick={() => onSelect(id)}
            >
              {label || id}
            </MenuItem>
          ))}
        </div>
      ))}
    </DropdownSearchSection>
  );
}
