/*
 * Shows a suggested skill with its name, description and a preview, and lets the user save or
 * dismiss it. The card first asks whether the task already has a skill and disappears if so. Both
 * buttons go through `decide`, which makes the request and only then marks the artifact in the
 * shared state.
 */
import { clsx } from 'clsx';
import { Lightbulb } from 'lucide-react';
import { useTransition } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Artifact } from '../../../../common/records/artifact.ts';
import { Button, toast } from '../../../base/kit/index.ts';
import { useUpdateArtifactStatus } from '../../../state/messages/ConversationArtifactsProvider.tsx';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import card from '../parts/card.module.css';
import { Details } from '../parts/Disclosure.tsx';
import { toCodeFence } from '../parts/format.ts';
import { createPayloadReader } from './payload.ts';
import styles from './schedules.module.css';

/** Offers to keep what a scheduled run did as the task's skill. The list drops the card once that is decided. */
export function SkillSuggestCard({
  artifact: { id, conversation_id, payload },
}: {
  artifact: Artifact<'skill_suggest'>;
}) {
  const { t } = useTranslation();
  const read = createPayloadReader(payload);
  const job_id = read('cron_job_id');
  const content = read('skillContent', 'skill_content');
  const updateStatus = useUpdateArtifactStatus();
  // `isSaving` holds until the promise that `decide` returns has settled; it drives the loading
  // state and blocks dismissing in the meantime.
  const [isSaving, startSaving] = useTransition();
  // When the check fails, the offer simply stands.
  const { data: hasSkill } = useSWR(['cron-skill', job_id], () => ipcBridge.cron.hasSkill.invoke({ job_id }), {
    shouldRetryOnError: false,
  });
  // This comes after the hooks, which must run on every render. While the check is under way
  // `hasSkill` is undefined, so the card already shows.
  if (hasSkill) return null;

  async function decide(status: 'saved' | 'dismissed'): Promise<void> {
    try {
      if (status === 'saved') {
        // Saving sends the task and the text, not the artifact's id; dismissing below concerns the
        // artifact alone.
        await ipcBridge.cron.saveSkill.invoke({ job_id, content });
        toast.success(t('cron.skill.saveSuccess'));
      } else {
        await ipcBridge.conversation.updateArtifact.invoke({ conversation_id, artifact_id: id, status });
      }
      // Reached only when the request went through. After a failure the status is unchanged, so
      // the card stays and the user can try again.
      updateStatus(id, status);
    } catch (error) {
      // The error ends here, so neither button leaves a rejected promise behind.
      console.error(`[SkillSuggestCard] Failed to ${status === 'saved' ? 'save skill' : 'dismiss artifact'}:`, error);
      toast.error(t('cron.skill.saveFailed'));
    }
  }

  // The preview wraps the skill in a code fence, so its Markdown is seen as source text and not as
  // formatted headings and lists.
  return (
    <div className={card.stack} data-testid="message-skill-suggest">
      <section className={card.card} data-testid="skill-suggest-card">
        <div className={card.stack}>
          <p className={clsx(card.line, card.title)}>
            <Lightbulb size={16} className={styles.bulb} aria-hidden />
            {t('cron.skill.turnIntoSkill')}
          </p>
          <p className={card.text}>{read('name')}</p>
          <p className={card.secondary}>{read('description')}</p>
          <Details label={t('cron.skill.preview')}>
            <MarkdownView className={styles.preview}>{toCodeFence(content, 'markdown')}</MarkdownView>
          </Details>
        </div>
        <div className={card.actions}>
          <Button type="primary" loading={isSaving} onClick={() => startSaving(() => decide('saved'))}>
            {t('cron.skill.save')}
          </Button>
          <Button disabled={isSaving} onClick={() => decide('dismissed')}>
            {t('cron.skill.dismiss')}
          </Button>
        </div>
      </section>
    </div>
  );
}
