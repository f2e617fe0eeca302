/*
 * Lays the entries of one image group out in a grid, in the order given, and leaves the drawing of
 * each to the caller through renderEntry. The number of entries, and for each whether it is a
 * generation job with several pictures, go out as data attributes; for an artifact the latter is
 * false.
 */
import type { ReactNode } from 'react';
import { hasSeveralPictures } from '../../../state/media/jobs.ts';
import type { ArtifactItem, ImageGroupItem, MediaItem } from '../../../state/messages/display-item.ts';
import styles from './media.module.css';

interface Props {
  entry: ImageGroupItem;
  renderEntry(entry: ArtifactItem | MediaItem): ReactNode;
}

export function ImageOutputGroup({ entry: { anchorMessageId, entries }, renderEntry }: Props) {
  return (
    <section className={styles.wide} data-testid="conversation-image-group" data-anchor-message-id={anchorMessageId}>
      <div className={styles.grid} data-count={entries.length}>
        {entries.map((member) => (
          <div
            key={member.id}
            data-testid={
              member.type === 'artifact' ? 'conversation-artifact-deliverable' : 'conversation-media-generation'
            }
            data-multiple={member.type === 'media_generation' && hasSeveralPictures(member)}
          >
            {renderEntry(member)}
          </div>
        ))}
      </div>
    </section>
  );
}
