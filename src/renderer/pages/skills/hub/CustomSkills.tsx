/*
 * Shows the skills passed in as a searchable list from which they can be deleted, singly or in a
 * batch. The search runs first, and its hits go to the shared list together with the delete
 * action. One state value carries both the batch mode and the chosen names: undefined means that
 * rows open, while an array, even an empty one, means that they are ticked.
 */
import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Button, Checkbox } from '../../../base/kit/index.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EmptyState } from '../../../base/widgets/states.tsx';
import { formatImportBytes } from '../../../state/skills/import-messages.ts';
import parts from '../parts/parts.module.css';
import { searchSkills } from '../parts/skill-rules.ts';
import styles from './hub.module.css';
import { batchDeleteSkills, deleteSkill, toastFetchFailure } from './operations.tsx';
import { SkillList, type TabProps } from './SkillList.tsx';

export function CustomSkills({ skills, search, ...listProps }: TabProps) {
  const { t } = useTranslation();
  // Absent outside batch mode.
  const [selected, setSelected] = useState<readonly string[]>();
  const shown = searchSkills(skills, search, t);
  // The select-all box acts on the visible names and leaves hidden choices alone. With a and b
  // chosen and a search showing b and c, ticking gives a, b, c and unticking gives a. The delete
  // button still takes the whole selection, hidden names included.
  const shownNames = shown.map(({ name }) => name);
  // Also handed to the batch deletion as its last step, so cancelling the confirmation keeps the
  // selection.
  const leaveBatchMode = () => setSelected(undefined);

  // Tests the unfiltered skills. A search without hits goes on to the list, which has its own text
  // for that.
  if (skills.length === 0) {
    return (
      <div className={parts.stack}>
        <LimitsHint />
        <EmptyState icon={Sparkles} text={t('settings.skillsHub.noSkills')} />
      </div>
    );
  }
  return (
    <div className={parts.stack}>
      <div className={parts.toolbar}>
        <LimitsHint />
        {!selected && <Button onClick={() => setSelected([])}>{t('settings.skillsHub.batchManage')}</Button>}
      </div>
      {selected && (
        <div className={styles.batch}>
          <Checkbox
            checked={shown.length > 0 && shownNames.every((name) => selected.includes(name))}
            onChange={({ target }) =>
              setSelected([
                ...selected.filter((name) => !shownNames.includes(name)),
                ...(target.checked ? shownNames : []),
              ])
            }
          >
            {t('conversation.history.selectAll')}
          </Checkbox>
          <span className={styles.hint}>{t('settings.skillsHub.batchSelectedCount', { count: selected.length })}</span>
          <Button onClick={leaveBatchMode}>{t('common.cancel')}</Button>
          <Button danger disabled={selected.length === 0} onClick={() => batchDeleteSkills(selected, leaveBatchMode)}>
            {t('settings.skillsHub.batchDeleteAction', { count: selected.length })}
          </Button>
        </div>
      )}
      <SkillList
        {...listProps}
        skills={shown}
        onDelete={deleteSkill}
        selection={selected && { names: selected, toggle: (name) => setSelected(toggled(selected, name)) }}
      />
    </div>
  );
}

function LimitsHint() {
  const { t } = useTranslation();
  const { data } = useSWR('skills.import-limits', () => ipcBridge.fs.getSkillImportLimits.invoke(), {
    onError: toastFetchFailure,
    shouldRetryOnError: false,
  });
  // While the limits load, or after their fetch has failed, both values are undefined and a
  // general phrase stands in for each size.
  const [maxFileSize, maxTotalSize] = [data?.max_file_bytes, data?.max_total_bytes].map(
    (bytes) => formatImportBytes(bytes) ?? t('settings.skillsHub.importHelpConfiguredLimit'),
  );
  return <p className={styles.hint}>{t('settings.skillsHub.customHint', { maxFileSize, maxTotalSize })}</p>;
}
