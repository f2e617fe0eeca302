import { Plus, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Field } from '../../../base/forms/Field.tsx';
import { Button, Input } from '../../../base/kit/index.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import styles from './VariablesEditor.module.css';
import { createVariableRow, findVariablesError, type VariableRow } from './variables.ts';

export function VariablesEditor({ rows, onChange }: { rows: VariableRow[]; onChange(rows: VariableRow[]): void }) {
  const { t } = useTranslation();
  const error = findVariablesError(rows);

  function changeRow(id: string, changes: Partial<VariableRow>): void {
    onChange(rows.map((row) => (row.id === id ? { ...row, ...changes } : row)));
  }

  return (
    <Field label={t('settings.envLabel')} hint={t('settings.repair.envHelp')} error={error && t(error)}>
      {() => (
        <div className={styles.rows}>
          {rows.map(({ id, name, value, mask }) => (
            <div key={id} className={styles.row}>
              <Input
                dir="ltr"
                value={name}
                autoFocus={mask === undefined}
                placeholder={t('settings.envKeyPlaceholder')}
                aria-label={t('settings.envKeyPlaceholder')}
                onChange={({ target }) => changeRow(id, { name: target.value })}
              />
              <SecretInput
                dir="ltr"
                value={value}
                placeholder={mask || t('settings.envValuePlaceholder')}
                aria-label={t('settings.envValuePlaceholder')}
                onChange={({ target }) => changeRow(id, { value: target.value })}
              />
              <IconButton
                icon={X}
                label={t('common.remove')}
                onClick={() => onChange(rows.filter((row) => row.id !== id))}
              />
            </div>
          ))}
          <Button icon={<Plus size={16} />} onClick={() => onChange([...rows, createVariableRow()])}>
            {t('settings.addEnvVar')}
          </Button>
        </div>
      )}
    </Field>
  );
}
