import { Frame } from 'lucide-react';
import { useLayoutEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CanvasArtifact, CanvasPicture } from '../../../common/api/media.ts';
import { isRecord } from '../../../common/values.ts';
import { Alert, Button, toast } from '../../base/kit/index.ts';
import { conversationPath } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';
import { firstText } from '../../base/values/fields.ts';
import { BackButton } from '../../base/widgets/BackButton.tsx';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import styles from './CanvasPage.module.css';
import { askCanvas, showCanvas } from './frame-link.ts';

/** The user's own canvases, or the one of the picture or delivered version that the navigation names. */
export function CanvasPage() {
  const { t } = useTranslation();
  const { state } = useLocation();
  const reference = parseReference(state);
  const picture = parsePicture(state);
  if (!isDesktopApp()) return <EmptyState icon={Frame} text={t('settings.media.desktopOnly')} />;
  return <Canvas key={reference?.version_id ?? picture?.path} reference={reference} picture={picture} />;
}

interface Wanted {
  reference: CanvasArtifact | undefined;
  picture: CanvasPicture | undefined;
}

function Canvas({ reference, picture }: Wanted) {
  const { t } = useTranslation();
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const [frame, setFrame] = useState<HTMLIFrameElement>();
  const {
    data: place,
    error,
    mutate,
  } = useSWR(['canvas', reference ?? picture], () => open({ reference, picture }), { revalidateOnFocus: false });
  const url = place?.url;
  const title = t('settings.media.canvas');
  useLayoutEffect(() => {
    if (!slot || !url) return;
    const close = showCanvas(slot, url, title, setFrame);
    return () => {
      setFrame(undefined);
      close();
    };
  }, [slot, url, title]);

  return (
    <div className={styles.page}>
      {reference && <ResultBar reference={reference} frame={frame} />}
      {error && (
        <FailedState title={reference && t('conversation.taskSurface.previewFailed')} error={error} onRetry={mutate} />
      )}
      {!error && !place && <LoadingState />}
      {!error && place && <div ref={setSlot} className={styles.slot} />}
    </div>
  );
}

function ResultBar({ reference, frame }: { reference: CanvasArtifact; frame: HTMLIFrameElement | undefined }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const [isPublishing, setPublishing] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const returnToTask = () => navigate(conversationPath(reference.conversation_id));

  async function publish(): Promise<void> {
    setPublishing(true);
    setFailed(false);
    try {
      if (!(await askCanvas(frame, 'export'))) throw new Error('The canvas gave no result');
      const { unchanged } = unwrapBridgeResult(await ipcBridge.canvasEngine.publishArtifact.invoke(reference));
      toast.success(t(`conversation.taskSurface.${unchanged ? 'canvasUnchanged' : 'canvasPublished'}`));
      await returnToTask();
    } catch (error) {
      console.error('[CanvasPage] Failed to publish:', error);
      setFailed(true);
    }
    setPublishing(false);
  }

  async function leave(): Promise<void> {
    if (await askCanvas(frame, 'save')) await returnToTask();
    else toast.error(t('common.canvasReturnFailed'));
  }

  return (
    <>
      <header className={styles.bar}>
        <BackButton onClick={leave}>{t('conversation.taskSurface.returnToTask')}</BackButton>
        <Button type="primary" disabled={!frame} loading={isPublishing} onClick={publish}>
          {t('conversation.taskSurface.canvasPublish')}
        </Button>
      </header>
      {hasFailed && <Alert banner type="error" title={t('conversation.taskSurface.canvasSaveFailed')} />}
    </>
  );
}

async function open({ reference, picture }: Wanted) {
  const { open: openEngine, openArtifact, openPicture } = ipcBridge.canvasEngine;
  if (reference) return unwrapBridgeResult(await openArtifact.invoke(reference));
  if (picture) return unwrapBridgeResult(await openPicture.invoke(picture));
  return unwrapBridgeResult(await openEngine.invoke({ providers: await ipcBridge.mode.listProviders.invoke() }));
}

function parseReference(state: unknown): CanvasArtifact | undefined {
  if (!isRecord(state) || !isRecord(state.artifactReference)) return undefined;
  const fields = state.artifactReference;
  const text = (name: string) => firstText(fields[name]) ?? '';
  const ids = {
    conversation_id: text('conversation_id'),
    artifact_id: text('artifact_id'),
    version_id: text('version_id'),
  };
  return { ...ids, expected_revision: Number(fields.expected_revision) };
}

function parsePicture(state: unknown): CanvasPicture | undefined {
  const { path, name } = isRecord(state) && isRecord(state.picture) ? state.picture : {};
  return typeof path === 'string' ? { path, name: firstText(name) ?? '' } : undefined;
}
