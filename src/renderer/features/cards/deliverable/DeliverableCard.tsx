import { useTranslation } from 'react-i18next';
import type { Artifact, ArtifactPayload } from '../../../../common/records/artifact.ts';
import { createKeptState } from '../../../state/messages/kept-state.ts';
import { GeneratedImagePlaceholder } from '../../pictures/GeneratedImagePlaceholder.tsx';
import card from '../parts/card.module.css';
import { DeliverableFileCard } from './DeliverableFileCard.tsx';
import { DeliveredVersion } from './DeliveredVersion.tsx';
import styles from './deliverable.module.css';
import { pickVersion } from './versions.ts';

const useChosenVersionId = createKeptState<string | undefined>(undefined);

interface DeliverableCardProps {
  artifact: Artifact<'deliverable'>;
  /** The turn that made it ended in an error. */
  interrupted?: boolean;
  /** The version to show first. */
  versionId?: string;
}

/** A result of the agent's work, in one of its versions. */
export function DeliverableCard({ artifact, interrupted = false, versionId }: DeliverableCardProps) {
  const { id, payload } = artifact;
  // Each turn that made a version has a card of its own.
  const [chosenId, choose] = useChosenVersionId(`${id}:${versionId}`);
  const version = pickVersion(payload, chosenId ?? versionId);
  return (
    <article
      className={card.stack}
      aria-label={payload.title}
      data-slot-id={payload.slot_id}
      data-artifact-id={id}
      data-deliverable-kind={payload.kind}
      data-version-id={version?.version_id}
    >
      {version ? (
        <DeliveredVersion artifact={artifact} version={version} onChoose={choose} />
      ) : (
        <EmptySlot {...payload} interrupted={interrupted} />
      )}
    </article>
  );
}

function EmptySlot({ title, kind, state, interrupted }: ArtifactPayload & { interrupted: boolean }) {
  const { t } = useTranslation();
  // The end of the turn has marked the slot as failed, and this says why.
  const isCutShort = interrupted && ['waiting', 'running', 'failed'].includes(state);
  const hint = isCutShort ? t('conversation.taskSurface.interruptedHint') : undefined;
  const stateText = t(`conversation.taskSurface.states.${isCutShort ? 'interrupted' : state}`);
  if (kind !== 'image') return <DeliverableFileCard title={title} status={hint ?? stateText} />;
  return (
    <div className={styles.slot}>
      <GeneratedImagePlaceholder
        ratio={1}
        modelName={title}
        label={stateText}
        notice={hint}
        pending={state === 'running' && !isCutShort}
        failed={isCutShort || state === 'failed'}
      />
    </div>
  );
}
