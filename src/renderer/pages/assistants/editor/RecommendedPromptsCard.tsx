import { Plus } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Input } from '../../../base/kit/index.ts';
import styles from './editor.module.css';
import { EditorSectionCard } from './frame.tsx';

export function RecommendedPromptsCard({ items, onChange }: { items: string[]; onChange(items: string[]): void }) {
  const { t, i18n } = useTranslation();
  const [addingPrompt, setAddingPrompt] = useState(false);
  const [editingPromptIndex, setEditingPromptIndex] = useState<number>();

  function remove(index: number): void {
    onChange(items.toSpliced(index, 1));
    // An edit that is open must not end up in the prompt that moves into its place.
    if (editingPromptIndex === undefined || index > editingPromptIndex) return;
    setEditingPromptIndex(index === editingPromptIndex ? undefined : editingPromptIndex - 1);
  }

  function beginAdding(): void {
    setAddingPrompt(true);
    setEditingPromptIndex(undefined);
  }

  return (
    <EditorSectionCard
      title={t('settings.assistantRecommendedPromptsLabel')}
      legend="now"
      extra={
        <Button size="small" shape="round" icon={<Plus size={14} />} onClick={beginAdding}>
          {t('common.add')}
        </Button>
      }
    >
      {(addingPrompt || items.length > 0) && (
        <ol className={styles.prompts}>
          {withKeys(items).map(({ key, text }, index) => (
            <li key={key}>
              <span className={styles.hint}>{(index + 1).toLocaleString(i18n.language)}.</span>
              {index === editingPromptIndex ? (
                <PromptInput
                  text={text}
                  submitText={t('common.save')}
                  onSubmit={(next) => onChange(items.with(index, next))}
                  onEnd={() => setEditingPromptIndex(undefined)}
                />
              ) : (
                <>
                  <bdi className={styles.prompt}>{text}</bdi>
                  <div className={styles.end}>
                    <Button size="small" type="text" onClick={() => setEditingPromptIndex(index)}>
                      {t('common.edit')}
                    </Button>
                    <Button size="small" type="text" onClick={() => remove(index)}>
                      {t('common.delete')}
                    </Button>
                  </div>
                </>
              )}
            </li>
          ))}
          {addingPrompt && (
            <li>
              <PromptInput
                text=""
                submitText={t('common.add')}
                onSubmit={(next) => onChange([...items, next])}
                onEnd={() => setAddingPrompt(false)}
              />
            </li>
          )}
        </ol>
      )}
    </EditorSectionCard>
  );
}

/** Two prompts may read the same. */
function withKeys(items: readonly string[]) {
  return items.map((text, index) => ({
    text,
    key: `${items.slice(0, index).filter((one) => one === text).length} ${text}`,
  }));
}

interface PromptInputProps {
  text: string;
  submitText: string;
  onSubmit(text: string): void;
  onEnd(): void;
}

function PromptInput({ text, submitText, onSubmit, onEnd }: PromptInputProps) {
  const { t } = useTranslation();
  const [draft, setDraft] = useState(text);
  const placeholder = t('settings.assistantRecommendedPromptsPlaceholder');

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    if (!draft.trim()) return;
    onSubmit(draft.trim());
    onEnd();
  }

  return (
    <form className={styles.promptForm} onSubmit={submit}>
      <Input
        autoFocus
        value={draft}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={({ target }) => setDraft(target.value)}
        onKeyDown={({ key, nativeEvent }) => key === 'Escape' && !nativeEvent.isComposing && onEnd()}
      />
      <Button htmlType="submit">{submitText}</Button>
      <Button type="text" onClick={onEnd}>
        {t('common.cancel')}
      </Button>
    </form>
  );
}
