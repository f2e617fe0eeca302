/*
 * Lets the person choose several skills from a searchable popup. The choice belongs to the parent:
 * each click sends a complete new list of names through onChange, and only the open state and the
 * search text are kept here. The trigger sums up the choice, while the menu filters, toggles and
 * handles the keyboard. Escape goes from the menu back to the picker, which closes the popup and
 * restores focus.
 */
import { Check, ChevronDown, Sparkles } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SkillInfo } from '../../common/records/skill.ts';
import { Popover } from '../kit/index.ts';
import { EllipsisText } from '../widgets/EllipsisText.tsx';
import { KestSearchInput } from '../widgets/KestSearchInput.tsx';
import { getSkillDisplayDescription, getSkillDisplayName, useAvailableSkills } from './available-skills.ts';
import styles from './SkillPicker.module.css';

interface Props {
  /** Names, in the order chosen. */
  value: readonly string[];
  onChange(names: string[]): void;
  /** The backend's list unless given. */
  skills?: readonly SkillInfo[];
  /**
   * Only listed at the foot of the menu; these names have no effect on what is checked.
   */
  loadedSkills?: readonly string[];
}

export function SkillPicker(props: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const triggerRef = useRef<HTMLButtonElement>(null);
  // Hooks cannot be called conditionally, so the call is always made and the argument says whether
  // the backend's list is needed.
  const available = useAvailableSkills(!props.skills);
  const [first, ...others] = props.value;
  // No choice gives the general word and one choice its display name; with three chosen, the
  // trigger shows the count of 3 instead.
  const single = first === undefined ? t('settings.capabilitiesTab.skills') : getSkillDisplayName(first, t);

  function close(): void {
    setOpen(false);
    // The popup's content is destroyed on hiding, and the focused search field with it, so focus
    // is handed to the trigger.
    triggerRef.current?.focus();
  }

  return (
    <Popover
      trigger="click"
      placement="topLeft"
      arrow={false}
      destroyOnHidden
      open={isOpen}
      onOpenChange={setOpen}
      styles={{ container: { padding: 4 } }}
      content={<SkillMenu {...props} skills={props.skills ?? available} onEscape={close} />}
    >
      <button ref={triggerRef} type="button" aria-haspopup="menu" aria-expanded={isOpen} className={styles.trigger}>
        <Sparkles size={14} aria-hidden />
        <EllipsisText>
          {others.length > 0 ? t('settings.media.skillsCount', { count: props.value.length }) : single}
        </EllipsisText>
        <ChevronDown size={14} aria-hidden />
      </button>
    </Popover>
  );
}

function SkillMenu({ value, onChange, skills = [], loadedSkills = [], onEscape }: Props & { onEscape(): void }) {
  const { t } = useTranslation();
  const [search, setSearch] = useState('');
  // Names and notes are worded before filtering, so the search covers the translated text as well
  // as the raw name. An empty search matches everything.
  const matches = skills
    .map((skill) => ({
      ...skill,
      label: getSkillDisplayName(skill.name, t),
      note: getSkillDisplayDescription(skill, t),
    }))
    .filter(({ label, name, note }) => `${label} ${name} ${note}`.toLowerCase().includes(search.toLowerCase()));
  // Removal keeps the order of the rest, and a new name goes to the end, as the order of choice is
  // part of the value.
  const toggle = (name: string) =>
    onChange(value.includes(name) ? value.filter((other) => other !== name) : [...value, name]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (event.key === 'Escape') onEscape();
    else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      // Collected anew on each key press, since the search changes which rows exist. The search
      // field is the first stop.
      const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [role="menuitemcheckbox"]')];
      const index = stops.findIndex((stop) => stop.matches(':focus'));
      // Wraps at both ends. With four stops, down from index 3 gives 4 % 4 = 0, the first; up from
      // 0 gives -1, which at() reads as the last.
      stops.at((index + (event.key === 'ArrowDown' ? 1 : -1)) % stops.length)?.focus();
    } else return;
    // Reached only for Escape and the two arrows. Other keys have returned above, so typing in the
    // search field works, while the handled ones do not reach handlers further out.
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div role="menu" tabIndex={-1} className={styles.menu} onKeyDown={onKeyDown}>
      <KestSearchInput
        autoFocus
        value={search}
        onChange={setSearch}
        placeholder={t('settings.skillsHub.searchPlaceholder')}
      />
      <div className={styles.entries}>
        <Entry label={t('settings.media.noSkill')} isChecked={value.length === 0} onClick={() => onChange([])} />
        {matches.length === 0 && <p className={styles.footnote}>{t('settings.skillCenter.empty')}</p>}
        {matches.map(({ name, label, note }) => (
          <Entry
            key={name}
            label={label}
            note={note || name}
            isChecked={value.includes(name)}
            onClick={() => toggle(name)}
          />
        ))}
      </div>
      {loadedSkills.length > 0 && (
        <p className={styles.footnote}>
          {t('conversation.skills.loaded')}: {loadedSkills.map((name) => getSkillDisplayName(name, t)).join(' · ')}
        </p>
      )}
    </div>
  );
}

function Entry({
  label,
  note,
  isChecked,
  onClick,
}: {
  label: string;
  note?: string;
  isChecked: boolean;
  onClick(): void;
}) {
  // The menu's arrow keys find the rows by this role, so a change here must be made in the
  // selector of onKeyDown too.
  return (
    <button type="button" role="menuitemcheckbox" aria-checked={isChecked} className={styles.entry} onClick={onClick}>
      <span className={styles.words}>
        <EllipsisText>{label}</EllipsisText>
        {note && <EllipsisText className={styles.note}>{note}</EllipsisText>}
      </span>
      {isChecked && <Check size={16} aria-hidden />}
    </button>
  );
}
