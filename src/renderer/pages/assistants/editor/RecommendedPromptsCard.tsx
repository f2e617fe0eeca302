/*
 * Lists the recommended prompts and lets one at a time be edited, added or removed. Typed text
 * goes into the form as begunPrompt, with the index of its row, while openIndex is local and says
 * which row shows the input; an index equal to the number of prompts means a new row at the end.
 * Submitting or moving to another row merges the typed text into the list, and cancelling drops
 * it.
 */
import { Plus } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Input } from '../../../base/kit/index.ts';
import styles from './editor.module.css';
import { finishPrompt } from './form.ts';
import { EditorSectionCard } from './frame.tsx';
import type { AssistantEditorModel } from './use-assistant-editor.ts';

/** What is typed for a prompt belongs to the form at once, so that saving or leaving the page does not lose it. */
export function RecommendedPromptsCard({ editor: { form, change } }: { editor: AssistantEditorModel }) {
  const { t, i18n } = useTranslation();
  const { recommendedPrompts: items, begunPrompt } = form;
  // Starts from the form, so text begun before the card was mounted again reappears in its open
  // input.
  const [openIndex, setOpenIndex] = useState(begunPrompt?.index);

  // Merges what was typed, if anything, then opens the given row; without an index the input
  // closes. A row that was opened but never typed in has no begunPrompt and leaves the form
  // unchanged.
  function finish(nextIndex?: number): void {
    if (begunPrompt) change(finishPrompt(form));
    setOpenIndex(nextIndex);
  }

  function beginAdding(): void {
    // Counts the list as it will be after finish, because items is still the list of this render.
    // With two prompts and a third typed at index 2, the new row must open at 3; items.length
    // would give 2, the row just filled. If the typed text is blank, no list is returned and items
    // is counted.
    const { recommendedPrompts = items } = finishPrompt(form);
    finish(recommendedPrompts.length);
  }

  // The listed prompt was not touched while typing, so dropping begunPrompt is enough to bring it
  // back.
  function cancel(): void {
    if (begunPrompt) change({ begunPrompt: undefined });
    setOpenIndex(undefined);
  }

  function remove(index: number): void {
    // Rows below the removed one move up: removing row 1 turns an open row 3 into 2, while an open
    // row 0 stays 0. Both the typed text and the open input have to follow, or the text would
    // later replace a different prompt.
    const follow = (open: number) => (open > index ? open - 1 : open);
    const isOpen = index === openIndex;
    change({
      recommendedPrompts: items.toSpliced(index, 1),
      begunPrompt: isOpen || !begunPrompt ? undefined : { ...begunPrompt, index: follow(begunPrompt.index) },
    });
    setOpenIndex(isOpen || openIndex === undefined ? undefined : follow(openIndex));
  }

  // Typed text goes before the stored prompt, and ?? lets an emptied input stay empty instead of
  // filling up again. A new row has no stored prompt and starts with ''.
  const drawInput = (index: number, submitText: string) => (
    <PromptInput
      text={begunPrompt?.text ?? items[index] ?? ''}
      submitText={submitText}
      onChange={(text) => change({ begunPrompt: { index, text } })}
      onSubmit={() => finish()}
      onCancel={cancel}
    />
  );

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
      {(openIndex !== undefined || items.length > 0) && (
        <ol className={styles.prompts}>
          {withKeys(items).map(({ key, text }, index) => (
            <li key={key}>
              <span className={styles.hint}>{(index + 1).toLocaleString(i18n.language)}.</span>
              {index === openIndex ? (
                drawInput(index, t('common.save'))
              ) : (
                <>
                  <bdi className={styles.prompt}>{text}</bdi>
                  <div className={styles.end}>
                    <Button size="small" type="text" onClick={() => finish(index)}>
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
          {openIndex === items.length && <li>{drawInput(openIndex, t('common.add'))}</li>}
        </ol>
      )}
    </EditorSectionCard>
  );
}

/** Two prompts may read the same. */
function withKeys(items: readonly string[]) {
  // Counts the equal prompts before each one: 'a', 'b', 'a' get the keys '0 a', '0 b' and '1 a'.
  // Typing does not change the list until it is finished, so the key holds and the input is not
  // mounted anew at each keystroke.
  return items.map((text, index) => ({
    text,
    key: `${items.slice(0, index).filter((one) => one === text).length} ${text}`,
  }));
}

interface PromptInputProps {
  text: string;
  submitText: string;
  onChange(text: string): void;
  onSubmit(): void;
  onCancel(): void;
}

function PromptInput({ text, submitText, onChange, onSubmit, onCancel }: PromptInputProps) {
  const { t } = useTranslation();
  const placeholder = t('settings.assistantRecommendedPromptsPlaceholder');

  function submit(event: SubmitEvent): void {
    // Keeps the browser from sending the form and loading a new page. Blank text is not submitted,
    // and the input stays open.
    event.preventDefault();
    if (text.trim()) onSubmit();
  }

  return (
    <form className={styles.promptForm} onSubmit={submit}>
      <Input
        autoFocus
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={({ key }) => key === 'Escape' && onCancel()}
      />
      <Button htmlType="submit">{submitText}</Button>
      <Button type="text" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </form>
  );
}
