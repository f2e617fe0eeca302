import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, toast } from '../../../base/kit/index.ts';

const CODE_LENGTH = 32;
const CODE = /^[a-z0-9]{32}$/i;
const WORDED_FAILURES = ['active_plan_conflict', 'networkError', 'sessionExpired'];

export function RedeemDialog({ onClosed }: { onClosed(): void }) {
  const { t } = useTranslation();
  const [code, setCode] = useState('');
  const [failure, setFailure] = useState<string>();
  const text = (name: string) => t(`settings.commerce.${name}`);

  /** Gives the name of the text that says what went wrong. */
  async function tryCode(): Promise<string | undefined> {
    if (!CODE.test(code)) return 'invalidCode';
    const answer = await ipcBridge.rezuAccount.commerce.invoke({ kind: 'redeem', input: { code } });
    if (answer.success) return undefined;
    return WORDED_FAILURES.find((name) => name === answer.code) ?? 'redemptionFailed';
  }

  async function redeem(): Promise<boolean> {
    const refusal = await tryCode();
    setFailure(refusal);
    if (!refusal) toast.success(text('redeemSuccess'));
    return !refusal;
  }

  return (
    <FormDialog title={text('redeem')} saveText={text('redeem')} onSave={redeem} onClosed={onClosed}>
      <Field label={text('codePlaceholder')} hint={text('redemptionHint')} error={failure && text(failure)}>
        {(control) => (
          <Input
            {...control}
            autoFocus
            dir="ltr"
            value={code}
            onChange={({ target }) => setCode(target.value.trim().slice(0, CODE_LENGTH))}
          />
        )}
      </Field>
    </FormDialog>
  );
}
