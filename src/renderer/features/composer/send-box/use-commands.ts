import type { RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../base/kit/index.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { useMessageSnapshotGetter } from '../../../state/messages/use-messages.ts';
import { useAvailableSkills } from '../../../state/skills/available-skills.ts';
import { editText } from '../edit-text.ts';
import { getLastAssistantReplyText } from '../message-texts.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { buildSkillSlashCommands, combineSlashCommands, makeBuiltinCommand } from '../slash-commands.ts';

/** The slash commands of a conversation, and what the built-in ones do. */
export function useCommands(
  props: SendBoxProps,
  textRef: RefObject<HTMLTextAreaElement | null>,
  openExport: () => void,
) {
  const { enableBtw, loading = false, loadedSkills = [], slash_commands = [], onSlashBuiltinCommand, onChange } = props;
  const { t } = useTranslation();
  const getMessages = useMessageSnapshotGetter();
  const { skills } = useAvailableSkills(loadedSkills.length > 0);

  const btw = makeBuiltinCommand('btw', t('conversation.sideQuestion.description'));
  const commands = combineSlashCommands(
    enableBtw ? [{ ...btw, selectionBehavior: 'insert' }] : [],
    onSlashBuiltinCommand ? [makeBuiltinCommand('open', t('conversation.workspace.addFile'))] : [],
    [
      makeBuiltinCommand('copy', t('messages.copy')),
      makeBuiltinCommand('export', t('messages.export.commandDescription')),
    ],
    slash_commands,
    buildSkillSlashCommands(
      loadedSkills,
      new Map(skills.map(({ name, description }) => [name, description])),
      t('conversation.skills.slashHint'),
    ),
  );

  function copyLastReply(): Promise<void> | void {
    const reply = getLastAssistantReplyText(getMessages(), loading);
    if (reply === undefined) return toast.warning(t('messages.copyLastOutput.empty'));
    return copyText(reply).then(
      () => toast.success(t('messages.copySuccess')),
      () => toast.error(t('messages.copyFailed')),
    );
  }

  function onExecuteBuiltin(name: string): void {
    if (name === 'copy') void copyLastReply();
    else if (name === 'export') openExport();
    else onSlashBuiltinCommand?.(name);
    onChange('');
  }

  function onSelectTemplate(name: string): void {
    const text = `/${name} `;
    if (textRef.current) editText(textRef.current, { text, caret: text.length }, onChange);
  }

  return { commands, onExecuteBuiltin, onSelectTemplate };
}
