/*
 * Draws the page on which an assistant is created, edited or duplicated. One editor model is held
 * at page level, so the header and the cards below it read and change the same form. Leaving by
 * the back or cancel button first passes confirmLoss, while saving goes back only after handleSave
 * reports success. When loading has failed, the cards give way to an error with a retry that calls
 * the model's load again.
 */
import { Info } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { Status } from '../../../base/forms/Status.tsx';
import { confirmLoss } from '../../../base/forms/unsaved.ts';
import { Button } from '../../../base/kit/index.ts';
import { BackButton } from '../../../base/widgets/BackButton.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { Page } from '../../../base/widgets/Page.tsx';
import { FailedState } from '../../../base/widgets/states.tsx';
import { AssistantDefaultsCard } from './AssistantDefaultsCard.tsx';
import { AssistantEngineCard, useAgentOptions } from './AssistantEngineCard.tsx';
import { AssistantIdentityCard, listBuiltinAvatars } from './AssistantIdentityCard.tsx';
import { AssistantRulesCard } from './AssistantRulesCard.tsx';
import styles from './editor.module.css';
import type { EditorTarget } from './form.ts';
import { RecommendedPromptsCard } from './RecommendedPromptsCard.tsx';
import { type AssistantEditorModel, useAssistantEditor } from './use-assistant-editor.ts';

/**
 * Keyed by the assistant's source. A source without an entry, such as 'user', gives undefined and
 * no notice is drawn.
 */
const NOTICES: Record<string, string> = {
  builtin: 'settings.assistantBuiltinPersonalTip',
  generated: 'settings.assistantCliReadonlyTip',
};

interface AssistantEditorPageProps {
  target: EditorTarget;
  assistants: readonly Assistant[];
  localeKey: string;
  onDelete(assistant: Assistant): void;
  onBack(): void;
}

export function AssistantEditorPage({ target, onDelete, onBack, ...list }: AssistantEditorPageProps) {
  const { t } = useTranslation();
  const editor = useAssistantEditor(target, list.localeKey);
  const { activeAssistant, status } = editor;

  // Dropping the changes and going back sit in one callback, so neither happens unless confirmLoss
  // runs it.
  const leave = () =>
    confirmLoss(editor.isChanged, () => {
      editor.forgetChanges();
      onBack();
    });

  // A falsy result keeps the page open with everything that was typed.
  async function save(): Promise<void> {
    if (await editor.handleSave()) onBack();
  }

  return (
    <div className={styles.page}>
      <header className={styles.bar}>
        <BackButton onClick={leave}>{t('settings.assistantBackToList')}</BackButton>
        <h1 className={styles.title}>
          <EllipsisText dir="auto">
            {editor.form.editName.trim() || t(activeAssistant ? 'settings.editAssistant' : 'settings.createAssistant')}
          </EllipsisText>
        </h1>
        <div className={styles.end}>
          {editor.isChanged && <Status tone="warning">{t('preview.unsavedChangesTitle')}</Status>}
          {activeAssistant?.source === 'user' && (
            <Button danger onClick={() => onDelete(activeAssistant)}>
              {t('common.delete')}
            </Button>
          )}
          <Button onClick={leave}>{t('common.cancel')}</Button>
          <Button
            type="primary"
            loading={status === 'saving'}
            disabled={status === 'loading' || status === 'failed'}
            onClick={save}
          >
            {t(activeAssistant ? 'common.save' : 'common.create')}
          </Button>
        </div>
      </header>
      <Page>
        {status === 'failed' ? (
          <FailedState title={t('common.failed')} error={editor.error} onRetry={editor.load} />
        ) : (
          <AssistantEditorBody
            editor={editor}
            isAwaitingDetail={status === 'loading' && target.kind !== 'create'}
            {...list}
          />
        )}
      </Page>
    </div>
  );
}

type AssistantEditorBodyProps = Pick<AssistantEditorPageProps, 'assistants' | 'localeKey'> & {
  editor: AssistantEditorModel;
  /**
   * True only while an existing assistant's detail loads. It makes the body inert, so nothing can
   * be typed into fields that the detail is still to fill. A 'create' target has no detail to wait
   * for, so its body stays usable even while the status is 'loading'.
   */
  isAwaitingDetail: boolean;
};

function AssistantEditorBody({ editor, assistants, localeKey, isAwaitingDetail }: AssistantEditorBodyProps) {
  const { t } = useTranslation();
  // Called here and not in the engine card because two cards need the result: the engine card
  // lists the options, and the defaults card takes the runtimeKey of the chosen one. That card is
  // also keyed by language and agent, so a change of either mounts it afresh and discards its
  // local state. If the chosen agent is not among the options, its runtimeKey is undefined.
  const availableBackends = useAgentOptions(editor, localeKey);
  const { editAgent } = editor.form;
  const notice = NOTICES[editor.activeAssistant?.source ?? ''];
  return (
    <div className={styles.body} inert={isAwaitingDetail} aria-busy={isAwaitingDetail} data-editor-popup-root>
      {notice && (
        <p className={styles.notice}>
          <Info size={16} aria-hidden />
          {t(notice)}
        </p>
      )}
      <AssistantIdentityCard editor={editor} builtinAvatarOptions={listBuiltinAvatars(assistants, localeKey)} />
      <RecommendedPromptsCard editor={editor} />
      <AssistantEngineCard editor={editor} availableBackends={availableBackends} />
      <AssistantDefaultsCard
        key={`${localeKey} ${editAgent}`}
        editor={editor}
        runtimeKey={availableBackends.find(({ id }) => id === editAgent)?.runtimeKey}
      />
      <AssistantRulesCard editor={editor} />
    </div>
  );
}
