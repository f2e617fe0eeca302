/*
 * Asks for the name of an item that is being renamed or about to be created. The mode of the
 * request picks the texts, the typed name stays in local state, and saving hands both to
 * submitName, whose answer goes back to FormDialog.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input } from '../../../base/kit/index.ts';
import { type NameRequest, submitName } from '../tree/operations.ts';

export function ExplorerNameDialog({ request, onClosed }: { request: NameRequest; onClosed(): void }) {
  const { t } = useTranslation();
  const { mode, item } = request;
  // Read on the first render only, so another request needs a newly mounted dialog to start from
  // its own name.
  const [name, setName] = useState(mode === 'rename' ? item.name : '');
  const placeholder = t('conversation.explorer.namePlaceholder');
  return (
    <FormDialog
      title={t(`conversation.explorer.contextMenu.${mode}`)}
      saveText={t(mode === 'rename' ? 'common.save' : 'common.create')}
      failureTitle={t(`conversation.explorer.${mode}Failed`)}
      onSave={() => submitName(request, name)}
      onClosed={onClosed}
    >
      <Input
        autoFocus
        dir={name ? 'ltr' : undefined}
        value={name}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}
