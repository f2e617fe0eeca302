/*
 * Shows the skills that come from the official, extension and auto groups, each group in a list of
 * its own. The skills are grouped first and searched within their group afterwards, so a search
 * can empty a list without removing its section.
 */
import { Info, type LucideIcon, Puzzle, Zap } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { EmptyState } from '../../../base/widgets/states.tsx';
import parts from '../parts/parts.module.css';
import { getSkillGroup, searchSkills } from '../parts/skill-rules.ts';
import styles from './hub.module.css';
import { SkillList, type TabProps } from './SkillList.tsx';

export function OfficialSkills({ skills, search, ...listProps }: TabProps) {
  const { t } = useTranslation();
  // Map.groupBy makes no entry for a group without skills. Its value is then undefined, which
  // hides the extension or auto section and gives the official one its empty text. Skills of other
  // groups are not drawn here.
  const groups = Map.groupBy(skills, getSkillGroup);
  const [official, extension, auto] = [groups.get('official'), groups.get('extension'), groups.get('auto')];
  const renderList = (group: TabProps['skills']) => (
    <SkillList {...listProps} skills={searchSkills(group, search, t)} />
  );

  // The badge counts the group before the search, so it can exceed the rows below it.
  const renderSection = (group: TabProps['skills'], Icon: LucideIcon, title: string, hint?: string) => (
    <section className={parts.stack} aria-label={title}>
      <header className={styles.section}>
        <Icon size={16} aria-hidden />
        <h2 className={parts.name}>{title}</h2>
        <Badge>{group.length}</Badge>
        {hint && <IconButton icon={Info} size="small" label={hint} />}
      </header>
      {renderList(group)}
    </section>
  );

  return (
    <div className={parts.stack}>
      <p className={parts.hint}>{t('settings.skillsHub.officialHint')}</p>
      {official ? renderList(official) : <EmptyState text={t('settings.skillsHub.officialSkillsEmpty')} />}
      {extension && renderSection(extension, Puzzle, t('settings.extensionSkills'))}
      {auto && renderSection(auto, Zap, t('settings.autoInjectedSkills'), t('settings.autoInjectedSkillsHint'))}
    </div>
  );
}
