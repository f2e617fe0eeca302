import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Team } from '../../../../common/records/team.ts';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, toast } from '../../../base/kit/index.ts';
import { teamCacheKey } from '../../../state/teams/team-cache.ts';

export function RenameTeamDialog({ team, onClosed }: { team: Team; onClosed(): void }) {
  const { t } = useTranslation();
  const [text, setText] = useState(team.name);
  const name = text.trim();

  async function save(): Promise<boolean> {
    if (!name) return false;
    await ipcBridge.team.renameTeam.invoke({ id: team.id, name });
    await mutate(teamCacheKey(team.id));
    toast.success(t('team.sider.renameSuccess'));
    return true;
  }

  return (
    <FormDialog
      title={t('team.sider.renameTitle')}
      saveText={t('team.sider.renameOk')}
      failureTitle={t('common.saveFailed')}
      canSave={name !== ''}
      onSave={save}
      onClosed={onClosed}
    >
      <Input
        autoFocus
        allowClear
        dir="auto"
        value={text}
        placeholder={t('team.sider.renamePlaceholder')}
        aria-label={t('team.sider.renamePlaceholder')}
        onChange={(event) => setText(event.target.value)}
      />
    </FormDialog>
  );
}
