import { type ReactNode, type SubmitEvent, useEffect, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Alert } from '../kit/index.ts';
import { getErrorMessage } from '../values/error-message.ts';
import { KestModal } from '../widgets/KestModal.tsx';
import styles from './form.module.css';
import { confirmLoss, createTypedFields, useHeldPage } from './unsaved.ts';

interface FormDialogProps {
  title: string;
  subtitle?: string;
  saveText?: string;
  size?: 'small' | 'medium';
  /** Stands above the reason when `onSave` rejects. */
  failureTitle?: string;
  canSave?: boolean;
  /** Resolves to false when the form is not complete. The dialog then stays open, as it does after a failure. */
  onSave(): Promise<boolean>;
  /** When it has faded out and given the focus back. */
  onClosed(): void;
  children: ReactNode;
}

/** Open for as long as it is mounted, so that each opening starts with a fresh form. */
export function FormDialog(props: FormDialogProps) {
  const { title, subtitle, saveText, size, failureTitle, canSave = true, onSave, onClosed, children } = props;
  const { t } = useTranslation();
  const formId = useId();
  const [phase, setPhase] = useState<'open' | 'saving' | 'closing'>('open');
  const [failure, setFailure] = useState<string>();
  const [typed] = useState(createTypedFields);
  const lastFocused = useRef<Element>(null);
  useEffect(() => {
    if (phase === 'open' && lastFocused.current instanceof HTMLElement) lastFocused.current.focus();
  }, [phase]);
  useHeldPage(() => phase !== 'closing' && typed.holdMoreThanALine());

  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (phase !== 'open') return;
    lastFocused.current = document.activeElement;
    // The form is about to lose the keyboard, which must not go to the page behind.
    event.currentTarget.closest<HTMLElement>('[role="dialog"]')?.focus();
    setPhase('saving');
    setFailure(undefined);
    try {
      setPhase((await onSave()) ? 'closing' : 'open');
    } catch (error) {
      setFailure(getErrorMessage(error));
      setPhase('open');
    }
  }

  return (
    <KestModal
      visible={phase !== 'closing'}
      variant="standard"
      style={{ width: size === 'small' ? 400 : 540 }}
      header={{ title, subtitle, showClose: true }}
      mask={{ closable: false }}
      okText={saveText ?? t('common.save')}
      okButtonProps={{ htmlType: 'submit', form: formId, disabled: !canSave }}
      confirmLoading={phase === 'saving'}
      onCancel={() => confirmLoss(typed.holdMoreThanALine(), () => setPhase('closing'))}
      afterClose={onClosed}
    >
      <form
        id={formId}
        className={styles.form}
        autoComplete="off"
        spellCheck={false}
        onSubmit={save}
        onInput={typed.note}
        // What is typed now would go with the dialog, unsaved.
        inert={phase === 'saving'}
      >
        {children}
        {failure !== undefined && (
          <div ref={reveal}>
            <Alert type="error" title={failureTitle} description={<bdi>{failure}</bdi>} />
          </div>
        )}
      </form>
    </KestModal>
  );
}

/** A ref for what appears at the end of a form that may be scrolled. */
export function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}
