/*
 * Draws the filters and the sort order of the team's activity from one controls value that the
 * parent owns. It keeps no copy: a change hands the parent a whole new value, and the bar shows it
 * when it comes back as a prop. Two tables drive the radio groups and switches, while the member
 * choice is built from the team's present assistants.
 */
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { Radio, Switch } from '../../../base/kit/index.ts';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './board.module.css';
import { ACTIVITY_FALLBACK_LANE, type ActivityControls } from './items.ts';

/**
 * The keys of labels are the values put into the controls, and their texts are the last part of a
 * translation key. The buttons stand in the order of the keys.
 */
const CHOICES = [
  { field: 'sortDirection', labels: { desc: 'sortNewest', asc: 'sortOldest' } },
  { field: 'contentFilter', labels: { all: 'filterAll', messages: 'filterMessages', tasks: 'filterTasks' } },
] as const;

const SWITCHES = [
  { field: 'showSystemMessages', label: 'showSystem' },
  { field: 'showTerminalTasks', label: 'showTerminal' },
] as const;

export function ActivityControlBar({
  value,
  onChange,
}: {
  value: ActivityControls;
  /**
   * Gets all the controls, the unchanged ones included, so it can replace the old value outright.
   */
  onChange(next: ActivityControls): void;
}) {
  const { t } = useTranslation();
  // Starts the ids of the switches, so that labels still find their own switch if the page holds a
  // second bar.
  const id = useId();
  // The value is the slot and not the name, so a choice outlasts a renaming.
  const members = useTeamTabs().assistants.map(({ slot_id, assistant_name }) => ({
    value: slot_id,
    label: assistant_name,
  }));
  const word = (name: string) => t(`team.activity.control.${name}`);

  return (
    <div className={styles.controls}>
      {CHOICES.map(({ field, labels }) => (
        <Radio.Group
          key={field}
          size="small"
          optionType="button"
          buttonStyle="solid"
          value={value[field]}
          options={Object.entries(labels).map(([choice, label]) => ({ value: choice, label: word(label) }))}
          onChange={({ target }) => onChange({ ...value, [field]: target.value })}
        />
      ))}
      <KestSelect<string[]>
        mode="multiple"
        size="small"
        allowClear
        showSearch={false}
        maxTagCount={2}
        className={styles.members}
        placeholder={word('allMembers')}
        aria-label={word('allMembers')}
        value={value.selectedMembers}
        options={[...members, { value: ACTIVITY_FALLBACK_LANE, label: t('team.activity.fallbackLane') }]}
        onChange={(selectedMembers) => onChange({ ...value, selectedMembers })}
      />
      {SWITCHES.map(({ field, label }) => (
        <label key={field} htmlFor={id + field} className={styles.line}>
          <Switch id={id + field} checked={value[field]} onChange={(isOn) => onChange({ ...value, [field]: isOn })} />
          {word(label)}
        </label>
      ))}
    </div>
  );
}
