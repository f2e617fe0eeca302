/*
 * Shows the assistant's rules either as a text field or as rendered Markdown. The text lives in
 * the shared form, while the view mode and the height are local to the card, so switching between
 * the views loses nothing that was typed.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Input, Radio } from '../../../base/kit/index.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { EmptyState } from '../../../base/widgets/states.tsx';
import styles from './editor.module.css';
import { EditorSectionCard } from './frame.tsx';
import type { AssistantEditorModel } from './use-assistant-editor.ts';

/**
 * Imported through a function, so the Markdown code need not be loaded just to edit the rules.
 */
const MarkdownView = lazyView(() => import('../../../features/markdown/MarkdownView.tsx'), 'MarkdownView');

export function AssistantRulesCard({ editor: { form, change, activeAssistant } }: { editor: AssistantEditorModel }) {
  const { t } = useTranslation();
  // The source is looked at on the first render only: a built-in assistant opens in the preview,
  // others in the text field. A later change of activeAssistant does not switch the view.
  const [promptViewMode, setPromptViewMode] = useState(activeAssistant?.source === 'builtin' ? 'preview' : 'edit');
  // Kept apart from the view mode, so it survives a switch. Both views are 440 high when expanded;
  // collapsed, the field is 280 and the preview 240.
  const [rulesExpanded, setRulesExpanded] = useState(false);
  const modes = [
    { value: 'edit', label: t('settings.promptEdit') },
    { value: 'preview', label: t('settings.promptPreview') },
  ];
  // The field gets dir="auto" only once it holds text, so that an empty one shows its placeholder
  // in the direction of the interface. In the preview, text made of blanks alone counts as empty.
  return (
    <EditorSectionCard
      title={t('settings.assistantRules')}
      legend="next"
      extra={
        <>
          <Radio.Group
            size="small"
            optionType="button"
            options={modes}
            value={promptViewMode}
            onChange={({ target }) => setPromptViewMode(target.value)}
          />
          <Button size="small" type="text" onClick={() => setRulesExpanded(!rulesExpanded)}>
            {t(rulesExpanded ? 'common.collapse' : 'common.expand')}
          </Button>
        </>
      }
    >
      {promptViewMode === 'edit' ? (
        <Input.TextArea
          aria-label={t('settings.assistantRules')}
          dir={form.editContext ? 'auto' : undefined}
          style={{ height: rulesExpanded ? 440 : 280, resize: 'none' }}
          value={form.editContext}
          placeholder={t('settings.assistantRulesPlaceholder')}
          onChange={({ target }) => change({ editContext: target.value })}
        />
      ) : (
        <div className={styles.preview} style={{ height: rulesExpanded ? 440 : 240 }}>
          {form.editContext.trim() ? (
            <LazyBoundary>
              <MarkdownView hiddenCodeCopyButton>{form.editContext}</MarkdownView>
            </LazyBoundary>
          ) : (
            <EmptyState text={t('settings.promptPreviewEmpty')} />
          )}
        </div>
      )}
    </EditorSectionCard>
  );
}
