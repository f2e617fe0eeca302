/*
 * Provides two selects for an assistant's defaults, one for a single value and one for a set. Each
 * translates between the form's choice, which has a mode and a value, and the plain option values
 * that a select understands. Auto mode is shown through a reserved option value, which the
 * handlers keep out of the choices they report.
 */
import { useTranslation } from 'react-i18next';
import { Button, Tooltip } from '../../../base/kit/index.ts';
import type { SelectChoice } from '../../../base/menus/select-option.ts';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { MODEL_SEARCH_THRESHOLD } from '../../../features/agent-options/model-menu.ts';
import styles from './editor.module.css';
import { type AssistantDefaultChoice, AUTO_CHOICE } from './form.ts';
import { findPopupRoot } from './frame.tsx';

/**
 * No real option may have this value, since it would be taken for auto.
 */
const AUTO_OPTION_VALUE = '__AUTO__';
const AUTO_LABEL = 'settings.assistantSelectAutoRememberLastUsed';

const SEARCH = {
  // The auto entry stays visible whatever is typed. Others match on their label, or on their value
  // if they have none, ignoring case and outer blanks: ' Fast ' finds 'fast-model'.
  filterOption: (query: string, option?: { value?: unknown; label?: unknown }) =>
    option?.value === AUTO_OPTION_VALUE ||
    String(option?.label || option?.value)
      .toLowerCase()
      .includes(query.trim().toLowerCase()),
};

interface DefaultSelectProps<Value> {
  id: string;
  options: SelectChoice[];
  choice: AssistantDefaultChoice<Value>;
  onChange(choice: AssistantDefaultChoice<Value>): void;
}

/** One fixed value, or whatever was used last. */
export function DefaultSelect({
  id,
  options,
  choice,
  onChange,
  isSearchable,
}: DefaultSelectProps<string> & { isSearchable?: boolean }) {
  // Search needs both isSearchable and more options than the threshold; the auto entry is not
  // counted.
  const { t } = useTranslation();
  return (
    <KestSelect<string>
      id={id}
      value={(choice.mode === 'fixed' && choice.value) || AUTO_OPTION_VALUE}
      options={[{ value: AUTO_OPTION_VALUE, label: t(AUTO_LABEL) }, ...options]}
      optionRender={({ label, data }) => (
        <Tooltip title={data.description} placement="right">
          <span>{label}</span>
        </Tooltip>
      )}
      showSearch={Boolean(isSearchable) && options.length > MODEL_SEARCH_THRESHOLD && SEARCH}
      getPopupContainer={findPopupRoot}
      onSelect={(value) => onChange(value === AUTO_OPTION_VALUE ? AUTO_CHOICE : { mode: 'fixed', value })}
    />
  );
}

/** A fixed set, which may be empty, or whatever was used last. */
export function DefaultListSelect({
  id,
  options,
  choice,
  onChange,
  placeholder,
}: DefaultSelectProps<string[]> & { placeholder: string }) {
  const { t } = useTranslation();
  const isAuto = choice.mode === 'auto';
  // Empty in auto mode, so the first entry picked there starts a new fixed set: from auto, picking
  // 'x' reports fixed ['x'].
  const chosen = isAuto ? [] : choice.value;
  // What has been deleted since stays chosen, in case it comes back, but has no entry in which it could be seen.
  const shownCount = options.filter(({ value }) => chosen.includes(value)).length;
  // Serves the button above the menu and the clear icon alike. Clearing therefore means auto,
  // whereas deselecting the entries one by one ends in a fixed set that is empty.
  const chooseAuto = () => onChange({ mode: 'auto', value: [] });
  // With maxTagCount 0 no single tags are drawn and one text sums up the choice. In auto mode the
  // reserved value is there so that this text appears instead of the placeholder; deselecting it
  // is ignored.
  return (
    <KestSelect<string[]>
      id={id}
      mode="multiple"
      allowClear
      value={isAuto ? [AUTO_OPTION_VALUE] : chosen}
      options={options}
      placeholder={placeholder}
      maxTagCount={0}
      maxTagPlaceholder={isAuto ? t(AUTO_LABEL) : t('settings.assistantSelectedCount', { count: shownCount })}
      showSearch={options.length > MODEL_SEARCH_THRESHOLD && SEARCH}
      getPopupContainer={findPopupRoot}
      popupRender={(menu) => (
        <>
          <Button type="text" block className={styles.autoChoice} onClick={chooseAuto}>
            {t(AUTO_LABEL)}
          </Button>
          {menu}
        </>
      )}
      onSelect={(value) => onChange({ mode: 'fixed', value: [...chosen, value] })}
      onDeselect={(value) => isAuto || onChange({ mode: 'fixed', value: chosen.filter((one) => one !== value) })}
      onClear={chooseAuto}
    />
  );
}
