/*
 * Two dialogs that change the name and the password of the WebUI login. Both check the input at
 * each render, show the faults only after a first try to save, and send nothing to the backend
 * while there is one. `save` answers `FormDialog` with true or false, and tells the user the
 * outcome in a toast.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { checkConfirmation, checkPassword, checkUsername, describePasswordRefusal } from './wording.ts';

interface UsernameDialogProps {
  current: string;
  /**
   * Gets the name as the backend returned it, which may differ from what was typed.
   */
  onSaved(username: string): void;
  onClosed(): void;
}

export function UsernameDialog({ current, onSaved, onClosed }: UsernameDialogProps) {
  const { t } = useTranslation();
  const [newUsername, setNewUsername] = useState(current);
  // Keeps the field free of complaints until the first save. From then on the fault follows the
  // typing, as it is worked out at each render.
  const [wasTried, setTried] = useState(false);
  const fault = checkUsername(t, newUsername);
  const failureTitle = t('settings.webui.usernameChangeFailed');

  async function save(): Promise<boolean> {
    setTried(true);
    try {
      // A local fault takes the same way out as a refusal. It isn't a backend error, so the toast
      // gives the general title, and the field tells the details.
      if (fault) throw new Error(fault);
      onSaved((await ipcBridge.webui.changeUsername.invoke({ newUsername })).username);
      toast.success(t('settings.webui.usernameChanged'));
      return true;
    } catch (error) {
      console.error('Set new username error:', error);
      // An empty backend message falls back to the general title too.
      toast.error((isBackendHttpError(error) && error.backendMessage) || failureTitle);
      return false;
    }
  }

  return (
    <FormDialog title={t('settings.webui.setNewUsername')} size="small" onSave={save} onClosed={onClosed}>
      <Field label={t('settings.webui.newUsername')} error={wasTried ? fault : undefined}>
        {(control) => (
          <Input
            {...control}
            name="newUsername"
            autoFocus
            placeholder={t('settings.webui.newUsernamePlaceholder')}
            value={newUsername}
            onChange={({ target }) => setNewUsername(target.value)}
          />
        )}
      </Field>
    </FormDialog>
  );
}

export function PasswordDialog({ onSaved, onClosed }: { onSaved(): void; onClosed(): void }) {
  const { t } = useTranslation();
  const [values, setValues] = useState({ newPassword: '', confirmPassword: '' });
  const [wasTried, setTried] = useState(false);
  const { newPassword, confirmPassword } = values;
  // The confirmation is compared with the present password, so typing in the first field can raise
  // or clear the fault of the second.
  const faults = {
    newPassword: checkPassword(t, newPassword),
    confirmPassword: checkConfirmation(t, confirmPassword, newPassword),
  };

  async function save(): Promise<boolean> {
    setTried(true);
    try {
      // A fault of the password itself is told before one of the confirmation.
      const fault = faults.newPassword ?? faults.confirmPassword;
      if (fault) throw new Error(fault);
      await ipcBridge.webui.changePassword.invoke({ newPassword });
      toast.success(t('settings.webui.passwordChanged'));
      // The new password isn't handed over. The caller learns only that it was changed.
      onSaved();
      return true;
    } catch (error) {
      console.error('Set new password error:', error);
      // The text may be a local fault or the backend's message, and both are worded by the same
      // function.
      toast.error(describePasswordRefusal(t, getErrorMessage(error)));
      return false;
    }
  }

  // Each name serves as the key of the value, the fault and the translations, so renaming a field
  // means renaming its texts too.
  return (
    <FormDialog title={t('settings.webui.setNewPassword')} size="small" onSave={save} onClosed={onClosed}>
      {(['newPassword', 'confirmPassword'] as const).map((name) => (
        <Field key={name} label={t(`settings.webui.${name}`)} error={wasTried ? faults[name] : undefined}>
          {(control) => (
            <Input.Password
              {...control}
              name={name}
              autoFocus={name === 'newPassword'}
              autoComplete="new-password"
              placeholder={t(`settings.webui.${name}Placeholder`)}
              value={values[name]}
              onChange={({ target }) => setValues({ ...values, [name]: target.value })}
            />
          )}
        </Field>
      ))}
    </FormDialog>
  );
}
