/*
 * Lets the person pick a skill folder or archive, imports it and reports the outcome. On the
 * desktop a question about the kind comes before the system's picker; elsewhere one picker is
 * asked for both kinds. A dismissed question or picker ends the import quietly. After an answer
 * from the import, the message is shown first, then the caller is told of new skills, and last the
 * skill list is reloaded.
 */
import { FileArchive, Folder } from 'lucide-react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { OpenDialogOptions } from '../../../../common/records/application.ts';
import { Button, dialog, toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { reloadSkills } from '../../../state/skills/available-skills.ts';
import { buildSkillImportResultMessage, getSkillImportErrorMessage } from '../../../state/skills/import-messages.ts';
import parts from '../parts/parts.module.css';

type Kinds = OpenDialogOptions['properties'];

const FAILURE_SECONDS = 8;

export async function importChosenSkills(onImported: () => void): Promise<void> {
  // A dialog that fails is logged and yields undefined, and so ends like a cancelled one.
  const skill_path = await choosePath().catch((error) => console.error('Failed to open directory dialog:', error));
  if (!skill_path) return;
  try {
    const result = await ipcBridge.fs.importSkills.invoke({ skill_path });
    const { type, message, importedNames } = buildSkillImportResultMessage(result, i18n.t);
    toast[type](message, type === 'success' ? {} : { duration: FAILURE_SECONDS });
    // Depends on the imported names and not on the message type, so an import that succeeded in
    // part also counts. The reload below runs even without names.
    if (importedNames.length > 0) onImported();
    await reloadSkills();
  } catch (error) {
    console.error('Failed to import skill:', error);
    toast.error(getSkillImportErrorMessage(error, i18n.t));
  }
}

async function choosePath(): Promise<string | undefined> {
  const properties: Kinds = isDesktopApp() ? await askForKind() : ['openFile', 'openDirectory'];
  // No kind means that the question was closed without a choice.
  if (!properties) return undefined;
  const filters = [{ name: 'Skill folders or zip archives', extensions: ['zip'] }];
  // A cancelled picker gives no first path, and further paths would be ignored.
  return (await ipcBridge.dialog.showOpen.invoke({ properties, filters }))?.[0];
}

/**
 * The systems' own dialogs pick either files or folders. Answers when the question has gone: as it goes it gives the
 * focus back, and a picker that is open by then would have it on its close button, with the person already typing.
 */
function askForKind(): Promise<Kinds> {
  const answer = Promise.withResolvers<Kinds>();
  // Stays undefined if the dialog is closed by other means than its two buttons.
  let kind: Kinds;
  // Stores the choice before closing, because afterClose reads it. The dialog constant is assigned
  // further down, which works since this runs only on a click.
  function choose(chosen: Kinds): void {
    kind = chosen;
    question.destroy();
  }
  const question = dialog.info({
    title: i18n.t('settings.skillsHub.manualImport'),
    icon: null,
    closable: true,
    footer: null,
    content: (
      <div className={parts.stack}>
        <Button size="large" icon={<Folder size={16} />} onClick={() => choose(['openDirectory'])}>
          {i18n.t('common.folder')}
        </Button>
        <Button size="large" icon={<FileArchive size={16} />} onClick={() => choose(['openFile'])}>
          {i18n.t('settings.skillsHub.zipArchive')}
        </Button>
      </div>
    ),
    afterClose: () => answer.resolve(kind),
  });
  return answer.promise;
}
