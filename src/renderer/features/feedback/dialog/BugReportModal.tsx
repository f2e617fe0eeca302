/*
 * Shows the form in which a person describes a problem, names a module and adds pictures, and
 * turns it into a chat with the butler. Becoming visible resets the fields during rendering; an
 * effect then creates a signal for this opening, which ends the paste listener and is passed to
 * the uploads. Sending uploads the pictures, builds a prompt from the module's label and the
 * description, hands both over and closes. The phase is 'busy' meanwhile, and 'failed' if a step
 * throws.
 */
import { Info } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Field } from '../../../base/forms/Field.tsx';
import form from '../../../base/forms/form.module.css';
import { confirmLoss, useGuardedExit } from '../../../base/forms/unsaved.ts';
import { Alert, Button, Input } from '../../../base/kit/index.ts';
import { leavePage } from '../../../base/navigation/held-page.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { useTalkToButler } from '../../../state/assistants/talk-to-butler.ts';
import { uploadFile } from '../../../state/uploads/upload-file.ts';
import { FEEDBACK_MODULES, getModuleLabelKey } from '../modules.ts';
import type { WindowScreenshot } from '../screenshot.ts';
import styles from './dialog.module.css';
import { ScreenshotPicker } from './ScreenshotPicker.tsx';
import { addPasted, type ScreenshotItem, toPrefilledItems } from './screenshots.ts';

const FEEDBACK_DESCRIPTION_MAX_LENGTH = 2_000;
const FOCUS_DELAY_MS = 80;
/** Above the other dialogs, whose failures it may be about. */
const LAYER = 1_050;

export interface BugReportModalProps {
  visible: boolean;
  onCancel(): void;
  defaultModule?: string;
  prefilledScreenshots?: readonly WindowScreenshot[];
}

/** Collects a problem and hands it to the butler as a prepared message. */
export function BugReportModal({ visible, onCancel, defaultModule, prefilledScreenshots }: BugReportModalProps) {
  const { t } = useTranslation();
  const talkToButler = useTalkToButler();
  const body = useRef<HTMLDivElement>(null);
  // Holds the signal of the latest opening. Each run of solveViaChat takes its own reference, so
  // closing and reopening the dialog does not revive an old run.
  const whileOpen = useRef<AbortSignal>(undefined);
  const [description, setDescription] = useState('');
  const [module, setModule] = useState<string>();
  const [screenshots, setScreenshots] = useState<ScreenshotItem[]>([]);
  const [phase, setPhase] = useState<'editing' | 'busy' | 'failed'>('editing');
  const [isOpened, setOpened] = useState(false);
  // State set while rendering makes React render again at once, before anything is painted, so the
  // previous report's text does not flash up. Storing the new visibility ends the loop, as both
  // values are equal in the next pass. Closing leaves the fields alone; the next opening resets
  // them.
  if (visible !== isOpened) {
    setOpened(visible);
    if (visible) {
      setDescription('');
      setModule(defaultModule);
      setScreenshots(toPrefilledItems(prefilledScreenshots));
    }
  }
  // Blanks alone are no text: after typing '  ' the dialog closes without a question. Pictures and
  // the chosen module do not count as a loss either.
  const hasText = description.trim() !== '';
  const cancel = () => confirmLoss(hasText, onCancel);
  useGuardedExit(visible && hasText);
  // Leaves 'busy' as it is, so typing during an upload does not make the send button available for
  // a second run.
  const clearFailure = () => setPhase((current) => (current === 'failed' ? 'editing' : current));

  useEffect(() => {
    if (!visible) return;
    const open = new AbortController();
    whileOpen.current = open.signal;
    // A finished run and one cut short by closing both leave the phase at 'busy', so the next
    // opening has to start it afresh.
    setPhase('editing');

    function takeImages(event: ClipboardEvent): void {
      const images = [...(event.clipboardData?.files ?? [])].filter(({ type }) => type.startsWith('image/'));
      // A paste without images goes on untouched, so text still reaches the description.
      if (images.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      setScreenshots((list) => addPasted(list, images));
    }
    // Capturing at the document sees the paste before the focused element does, wherever the focus
    // is, which lets an image paste be stopped there. Aborting the signal removes the listener, so
    // pastes are left alone while the dialog is closed.
    document.addEventListener('paste', takeImages, { capture: true, signal: open.signal });
    // The textarea is looked up only when the timer fires. If the body is not mounted by then, the
    // focus simply stays where it was.
    const timer = setTimeout(() => body.current?.querySelector('textarea')?.focus(), FOCUS_DELAY_MS);
    return () => {
      open.abort();
      clearTimeout(timer);
    };
  }, [visible]);

  async function solveViaChat(): Promise<void> {
    // Taken before the first await, since another opening would put its own signal into the ref.
    const signal = whileOpen.current;
    setPhase('busy');
    try {
      const files = await uploadScreenshots(screenshots, signal);
      // The dialog was closed during the upload. Going on would start a chat that was called off,
      // and onCancel could close a newer opening.
      if (signal?.aborted) return;
      const values = { module: t(getModuleLabelKey(module)), description: description.trim() };
      const prompt = t('settings.talkToButler.prompt.diagnose', values);
      await talkToButler({ prompt, files, hasOwnWords: true });
      // Closes directly and not through cancel: the text has been handed over, so there is no loss
      // to confirm.
      onCancel();
    } catch (error) {
      console.error('[feedback] failed to start the diagnosis:', error);
      // The description and pictures stay in the form, so the person can send them again.
      setPhase('failed');
    }
  }

  const buttons = (
    <div className={styles.buttons}>
      <Button
        color="primary"
        variant="text"
        disabled={!description.trim()}
        loading={phase === 'busy'}
        onClick={() => leavePage(() => void solveViaChat())}
      >
        {t('settings.talkToButler.solveViaChat')}
      </Button>
      <Button onClick={cancel}>{t('settings.bugReportCancel')}</Button>
    </div>
  );
  const options = FEEDBACK_MODULES.map(({ tag, labelKey, descriptionKey }) => ({
    value: tag,
    label: t(labelKey),
    title: t(descriptionKey),
  }));
  const requiredMark = (
    <span className={styles.required} aria-hidden>
      *
    </span>
  );

  return (
    <KestModal
      visible={visible}
      variant="standard"
      header={t('settings.bugReportTitle')}
      footer={{ render: () => buttons }}
      style={{ width: 600, maxWidth: 'calc(100vw - 32px)' }}
      zIndex={LAYER}
      mask={{ closable: false }}
      unmountOnExit
      onCancel={cancel}
    >
      <div ref={body} className={form.form}>
        <Field label={t('settings.bugReportDescriptionLabel')} aside={requiredMark}>
          {(control) => (
            <Input.TextArea
              {...control}
              aria-required
              dir="auto"
              showCount
              maxLength={FEEDBACK_DESCRIPTION_MAX_LENGTH}
              autoSize={{ minRows: 3, maxRows: 6 }}
              placeholder={t('settings.bugReportDescriptionPlaceholder')}
              value={description}
              onChange={({ target }) => {
                setDescription(target.value);
                clearFailure();
              }}
            />
          )}
        </Field>
        <Field label={t('settings.bugReportModuleLabel')} aside={requiredMark}>
          {(control) => (
            <KestSelect
              {...control}
              options={options}
              placeholder={t('settings.bugReportModulePlaceholder')}
              // A tag that is none of the modules has no words to be shown with.
              labelRender={() => t(getModuleLabelKey(module))}
              value={module}
              onChange={(tag) => {
                setModule(tag);
                clearFailure();
              }}
            />
          )}
        </Field>
        <div className={form.field}>
          <p className={form.label}>
            {t('settings.bugReportScreenshotLabel')}{' '}
            {screenshots.length > 0 && (
              <span className={form.hint}>
                {t('settings.bugReportScreenshotUploaded', { count: screenshots.length })}
              </span>
            )}
          </p>
          <ScreenshotPicker items={screenshots} onChange={setScreenshots} />
        </div>
        <p className={styles.note}>
          <Info size={16} aria-hidden />
          {t('settings.feedbackChannelUnavailable')}
        </p>
        {phase === 'failed' && <Alert type="error" title={t('settings.bugReportError')} />}
      </div>
    </KestModal>
  );
}

/** Answers the stored paths. The problem is worth asking about without a picture that did not arrive. */
async function uploadScreenshots(items: readonly ScreenshotItem[], signal?: AbortSignal): Promise<string[]> {
  // Each upload catches its own failure, so one lost picture does not reject the whole and the
  // order is kept. If the second of three fails, the answers are 'p1', '' and 'p3', and the filter
  // leaves 'p1' and 'p3'.
  const uploads = items.map(({ file }) =>
    uploadFile(file, undefined, { signal }).catch((error: unknown) => {
      // Failures after the dialog has closed are expected and would only clutter the log.
      if (!signal?.aborted) console.error('[feedback] failed to upload screenshot for diagnosis:', error);
      return '';
    }),
  );
  return (await Promise.all(uploads)).filter(Boolean);
}
