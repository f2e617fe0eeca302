/*
 * Deletes skills after a confirmation and reports the result in a toast. Single and batch deletion
 * share the same dialog and the same request, which answers true or false instead of throwing. The
 * skill list is reloaded once the removal step has finished, whatever its outcome.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { dialog, toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { reloadSkills } from '../../../state/skills/available-skills.ts';
import parts from '../parts/parts.module.css';

const text = (key: string, values?: Record<string, unknown>) => i18n.t(`settings.skillsHub.${key}`, { ...values });

export function toastFetchFailure(error: unknown): void {
  console.error('Failed to fetch skills:', error);
  toast.error(text('fetchError'), { key: 'skills-fetch' });
}

export function deleteSkill(name: string): void {
  confirmDeletion(text('deleteConfirmTitle'), text('deleteConfirmContent', { name }), async () => {
    if (await tryToDelete(name)) toast.success(text('deleteSuccess'));
    else toast.error(text('deleteError'));
  });
}

export function batchDeleteSkills(names: readonly string[], onDone: () => void): void {
  const count = names.length;
  confirmDeletion(text('batchDeleteConfirmTitle'), text('batchDeleteConfirmContent', { count }), async () => {
    // The requests run side by side. As none of them rejects, Promise.all waits for the whole
    // batch, and one failure does not hide the others. Of three names with one failing, the counts
    // are 2 and 1, which gives the partial warning.
    const successCount = (await Promise.all(names.map(tryToDelete))).filter(Boolean).length;
    if (successCount === count) toast.success(text('batchDeleteSuccess', { count }));
    else if (successCount === 0) toast.error(text('deleteError'));
    else toast.warning(text('batchDeletePartial', { successCount, failedCount: count - successCount }));
    // Runs after a failed batch too, so the caller leaves its batch mode in each case.
    onDone();
  });
}

function confirmDeletion(title: string, question: string, remove: () => Promise<void>): void {
  dialog.confirm({
    title,
    content: (
      <div className={parts.stack}>
        <p>{question}</p>
        <p className={parts.hint}>{text('deleteAffectsNewOnlyHint')}</p>
      </div>
    ),
    okText: i18n.t('common.delete'),
    cancelText: i18n.t('common.cancel'),
    okButtonProps: { danger: true },
    // The returned promise covers both the removal and the reload.
    onOk: () => remove().then(reloadSkills),
  });
}

async function tryToDelete(skill_name: string): Promise<boolean> {
  try {
    await ipcBridge.fs.deleteSkill.invoke({ skill_name });
    return true;
  } catch (error) {
    // The cause goes to the log; callers learn just that the deletion failed.
    console.error('Failed to delete skill:', error);
    return false;
  }
}
