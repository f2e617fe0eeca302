/*
 * Draws one version of a deliverable by its state, then by how far its content has come, then by
 * its kind. ArtifactVersionPreview loads the content through the hook and hands it on;
 * VersionPreview calls no loading hook, so a parent that already holds the content can use it
 * directly. Pictures and films play from the object URL, while tables, markdown and code are drawn
 * from the text.
 */
import { clsx } from 'clsx';
import type { PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { CsvTableView } from '../../delimited-text/CsvTableView.tsx';
import { MarkdownView } from '../../markdown/MarkdownView.tsx';
import { ImageGenerationBlock } from '../../pictures/ImageGenerationBlock.tsx';
import { CodeText } from '../parts/CodeText.tsx';
import card from '../parts/card.module.css';
import { Note } from '../parts/marks.tsx';
import styles from './deliverable.module.css';
import { useArtifactVersionContent, type VersionContent, type VersionOfArtifact } from './use-version-content.ts';
import { getMediaKind, isDelimitedVersion, isMarkdownVersion } from './versions.ts';

const MAX_MARKDOWN_LENGTH = 100_000;

export function ArtifactVersionPreview(target: VersionOfArtifact) {
  return <VersionPreview {...target} content={useArtifactVersionContent(target)} />;
}

/** For a view that has loaded the content itself. */
export function VersionPreview({ artifact, version, content }: VersionOfArtifact & { content: VersionContent }) {
  const { t } = useTranslation();
  // This comes before the loading check because content is not fetched until the version is ready:
  // its phase stays at loading, and the spinner would hide the real state.
  if (version.state !== 'ready')
    return <Placeholder>{t(`conversation.taskSurface.states.${version.state}`)}</Placeholder>;
  if (content.phase === 'loading') {
    return (
      <Placeholder>
        <Spinner size={20} />
      </Placeholder>
    );
  }
  if (content.phase === 'failed') {
    return (
      <Placeholder>
        <Note tone="error">{t('conversation.taskSurface.previewFailed')}</Note>
        <Button onClick={content.reload}>{t('common.retry')}</Button>
      </Placeholder>
    );
  }

  const { title } = artifact.payload;
  const mediaKind = getMediaKind(version);
  // A source that arrived but cannot be decoded reports through onError, which turns the phase to
  // failed and so brings up the retry button above.
  const source = { src: content.url, onError: content.markBroken };
  if (mediaKind === 'image') {
    const slot = { key: version.version_id, state: 'complete', alt: title, ...source } as const;
    return <ImageGenerationBlock slots={[slot]} showFileActions={false} />;
  }
  if (mediaKind === 'video') {
    return <video className={styles.video} controls playsInline preload="metadata" aria-label={title} {...source} />;
  }

  const downloadHint = <p className={card.secondary}>{t('conversation.taskSurface.documentDownload')}</p>;
  // Text is absent when the type is not a textual one or the file is over the size limit for
  // reading. The test is for undefined, so an empty file still goes on to its own view.
  if (content.text === undefined) {
    return (
      <Placeholder>
        <bdi className={card.text}>{version.file_name}</bdi>
        {downloadHint}
      </Placeholder>
    );
  }
  if (isDelimitedVersion(version)) {
    return <CsvTableView text={content.text} fileName={version.file_name} mimeType={version.mime_type} />;
  }
  if (!isMarkdownVersion(version)) return <CodeText>{content.text}</CodeText>;
  // The cut keeps rendering bounded: of 100,001 characters the first 100,000 are drawn and the
  // download hint follows, while exactly 100,000 are drawn without it.
  return (
    <div className={clsx(card.frame, styles.document)}>
      <MarkdownView>{content.text.slice(0, MAX_MARKDOWN_LENGTH)}</MarkdownView>
      {content.text.length > MAX_MARKDOWN_LENGTH && downloadHint}
    </div>
  );
}

function Placeholder({ children }: PropsWithChildren) {
  return (
    <div className={clsx(card.card, styles.placeholder)} role="status">
      {children}
    </div>
  );
}
