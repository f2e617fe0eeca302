import { type SubmitEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AccountAnswer, AccountProfile } from '../../../../common/api/account.ts';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { createKeeper, withoutSaved } from '../../../base/forms/unsaved.ts';
import { Button, Input, toast } from '../../../base/kit/index.ts';
import styles from '../account.module.css';
import { describeAccountFailure } from './failure.ts';

const KEY = 'profile';
const unsaved = createKeeper<Partial<AccountProfile>>();

interface ProfileFormProps {
  saved: AccountProfile;
  onSaved(answer: AccountAnswer<{ profile: AccountProfile }>): void;
}

export function ProfileForm({ saved, onSaved }: ProfileFormProps) {
  const { t } = useTranslation();
  const [changes, setChanges] = useState(() => unsaved.get(KEY) ?? {});
  const [isSaving, setSaving] = useState(false);
  const input = { ...saved, ...changes };
  const isChanged = input.displayName !== saved.displayName || input.signature !== saved.signature;

  function keep(all: Partial<AccountProfile>): void {
    setChanges(all);
    if (Object.keys(all).length > 0) unsaved.set(KEY, all);
    else unsaved.forget(KEY);
  }
  const change = (next: Partial<AccountProfile>) => keep({ ...changes, ...next });

  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    setSaving(true);
    const answer = await ipcBridge.rezuAccount.settings
      .invoke({ kind: 'saveProfile', input })
      .catch(() => ({ success: false, code: 'networkError' }));
    setSaving(false);
    if (!answer.success) return void toast.error(describeAccountFailure(t, answer.code));
    onSaved(answer);
    keep(withoutSaved(unsaved.get(KEY) ?? {}, input));
    toast.success(t('settings.account.saved'));
  }

  return (
    <form className={styles.stack} onSubmit={save}>
      <Field label={t('settings.account.name')}>
        {(control) => (
          <Input
            {...control}
            dir="auto"
            maxLength={20}
            value={input.displayName}
            onChange={({ target }) => change({ displayName: target.value })}
          />
        )}
      </Field>
      <Field label={t('settings.account.signature')}>
        {(control) => (
          <Input.TextArea
            {...control}
            dir="auto"
            maxLength={160}
            autoSize={{ minRows: 2, maxRows: 6 }}
            placeholder={t('settings.account.signaturePlaceholder')}
            value={input.signature}
            onChange={({ target }) => change({ signature: target.value })}
          />
        )}
      </Field>
      <div>
        <Button type="primary" htmlType="submit" disabled={!isChanged || !input.displayName.trim()} loading={isSaving}>
          {t('settings.account.save')}
        </Button>
      </div>
    </form>
  );
}
