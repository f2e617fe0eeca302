import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { SingleFileDiff } from '../changes/SingleFileDiff.tsx';
import { CodeText } from '../parts/CodeText.tsx';
import card from '../parts/card.module.css';
import { Disclosure } from '../parts/Disclosure.tsx';
import { Note, StatusDot, type Tone } from '../parts/marks.tsx';
import { useUnfolded } from '../parts/use-unfolded.ts';
import { readStepOutput } from '../terminal/terminal-text.ts';
import { ImageDisplay } from '../tools/ImageDisplay.tsx';
import styles from './activity.module.css';
import type { StepStatus, ToolStepItem } from './tool-steps.ts';
import { useFullStep } from './use-full-step.ts';
import { toolStepDisplay } from './wording.ts';

const TONES: Record<StepStatus, Tone> = {
  completed: 'success',
  error: 'error',
  running: 'info',
  canceled: 'neutral',
  pending: 'neutral',
};

export function ToolStepRow({ step, onInspect }: { step: ToolStepItem; onInspect?(): void }) {
  const { t } = useTranslation();
  const { key, status, imagePath } = step;
  const hasFailed = status === 'error';
  // A failure opens the panel, whatever was chosen before it.
  const [isOpen, setOpen] = useUnfolded(`step:${key}:${hasFailed}`, hasFailed);
  const full = useFullStep(step, isOpen);
  const { input, output, isOutputCut, diffs = [] } = full.shown;
  const { name, description } = toolStepDisplay(full.shown, t);
  const hasDetails = Boolean(input || output || diffs.length > 0 || step.fullRow);

  return (
    <div data-testid="tool-step" data-status={status}>
      <Disclosure
        icon={<StatusDot tone={TONES[status]} isBusy={status === 'running'} />}
        disabled={!hasDetails}
        isOpen={isOpen && hasDetails}
        onToggle={setOpen}
        onInspect={onInspect}
      >
        <span className={styles.name}>
          {status === 'canceled' ? `${name} (${t('messages.canceledExecution')})` : name}
        </span>
        {description && (
          <span className={styles.aside}>
            <bdi>{description}</bdi>
          </span>
        )}
      </Disclosure>
      {isOpen && hasDetails && (
        <div className={clsx(card.stack, styles.panel)}>
          {input && <CodeText label={t('conversation.contextUsage.input')}>{input}</CodeText>}
          {diffs.map(({ path, old_text, new_text }) => (
            <SingleFileDiff
              key={path}
              id={`${key}:${path}`}
              path={path}
              oldText={old_text}
              newText={new_text}
              onInspect={onInspect}
            />
          ))}
          {output && (
            <CodeText label={t('conversation.contextUsage.output')}>{readStepOutput(output, t, isOutputCut)}</CodeText>
          )}
          {full.isLoading && <Note tone="neutral">{t('common.loading')}</Note>}
          {full.hasFailed && (
            <div className={card.actions}>
              <Note tone="error">{t('messages.toolOutputLoadFailed')}</Note>
              <Button size="small" onClick={full.retry}>
                {t('common.retry')}
              </Button>
            </div>
          )}
        </div>
      )}
      {imagePath && (
        <div className={styles.panel}>
          <ImageDisplay image={imagePath} />
        </div>
      )}
    </div>
  );
}
