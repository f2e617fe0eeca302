import { Blocks, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { DropdownSearchSection, MenuItem, MenuNote } from '../../base/menus/menu.tsx';
import { Popup } from '../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../base/menus/RuntimeSelectorPill.tsx';
import { globalNavigate } from '../../base/navigation/navigation.ts';
import { toggled } from '../../base/values/toggled.ts';
import { getSkillDisplayDescription, getSkillDisplayName, useAvailableSkills } from './available-skills.ts';

interface Props {
  /** Names, in the order chosen. */
  value: readonly string[];
  onChange(names: string[]): void;
  /** The backend's list unless given. */
  skills?: readonly SkillInfo[];
  loadedSkills?: readonly string[];
}

export function SkillPicker(props: Props) {
  const { t } = useTranslation();
  const { skills: available } = useAvailableSkills(!props.skills);
  const title = t('settings.capabilitiesTab.skills');
  const [first, ...others] = props.value;
  const single = first === undefined ? title : getSkillDisplayName(first, t);
  const label = others.length > 0 ? t('settings.media.skillsCount', { count: props.value.length }) : single;

  return (
    <Popup
      label={title}
      renderTrigger={(trigger) => <RuntimeSelectorPill {...trigger} leading={<Sparkles aria-hidden />} label={label} />}
    >
      {() => <SkillMenu {...props} skills={props.skills ?? available} />}
    </Popup>
  );
}

function SkillMenu({ value, onChange, skills = [], loadedSkills = [] }: Props) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  // Deleted while chosen, it must be seen to be taken out.
  const isLost = (name: string) => skills.length > 0 && !skills.some((skill) => skill.name === name);
  const matches = skills
    .map((skill) => ({
      ...skill,
      label: getSkillDisplayName(skill.name, t),
      note: getSkillDisplayDescription(skill, t),
    }))
    .filter(({ label, name, note }) => `${label} ${name} ${note}`.toLowerCase().includes(query.toLowerCase()));

  return (
    <>
      <DropdownSearchSection
        showSearch
        query={query}
        onQueryChange={setQuery}
        placeholder={t('settings.skillsHub.searchPlaceholder')}
      >
        <MenuItem isChecked={value.length === 0} onClick={() => onChange([])}>
          {t('settings.media.noSkill')}
        </MenuItem>
        {value.filter(isLost).map((name) => (
          <MenuItem
            key={name}
            isMultiple
            isChecked
            description={t('settings.skillsHub.detailNotFound')}
            onClick={() => onChange(toggled(value, name))}
          >
            {getSkillDisplayName(name, t)}
          </MenuItem>
        ))}
        {matches.length === 0 && <MenuNote>{t('settings.skillCenter.empty')}</MenuNote>}
        {matches.map(({ name, label, note }) => (
          <MenuItem
            key={name}
            isMultiple
            description={note || name}
            isChecked={value.includes(name)}
            onClick={() => onChange(toggled(value, name))}
          >
            {label}
          </MenuItem>
        ))}
      </DropdownSearchSection>
      {loadedSkills.length > 0 && (
        <MenuNote>
          {t('conversation.skills.loaded')}: {loadedSkills.map((name) => getSkillDisplayName(name, t)).join(' · ')}
        </MenuNote>
      )}
      <MenuItem icon={Blocks} onClick={() => globalNavigate('/skills')}>
        {t('settings.skillCenter.title')}
      </MenuItem>
    </>
  );
}
