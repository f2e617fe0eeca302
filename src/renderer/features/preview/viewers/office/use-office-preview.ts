import { useEffect, useEffectEvent, useState } from 'react';
import { ipcBridge } from '../../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../../common/backend-client/error.ts';
import type { OfficeDocumentType } from '../../../../../common/records/office.ts';
import type { PreviewTabMetadata } from '../../../../../common/records/preview.ts';
import { isDesktopApp } from '../../../../base/platform/platform.ts';
import { getErrorMessage } from '../../../../base/values/error-message.ts';
import { resolveOfficePreviewUrl } from './address.ts';

const OFFICE_PREVIEW_BRIDGES = {
  ppt: ipcBridge.pptPreview,
  word: ipcBridge.wordPreview,
  excel: ipcBridge.excelPreview,
};

export type OfficeRun =
  | { phase: 'starting' | 'installing' }
  | { phase: 'shown'; url: string }
  | { phase: 'failed'; code?: string; message?: string };

/** A start waits for it: a backend that has restarted would count the old view's stop against the new view. */
let lastStop: Promise<void> = Promise.resolve();

/** Has the backend serve the document while the view is mounted. */
export function useOfficePreview(docType: OfficeDocumentType, place: PreviewTabMetadata): OfficeRun {
  const [run, setRun] = useState<OfficeRun>({ phase: 'starting' });
  const getPlace = useEffectEvent(() => place);

  useEffect(() => {
    const { start, stop, status } = OFFICE_PREVIEW_BRIDGES[docType];
    const { fileRef: file, file_path, workspace } = getPlace();
    let isWanted = true;
    const stopListening = status.on(({ state: phase }) => {
      if (phase === 'starting' || phase === 'installing') setRun({ phase });
    });
    const starting = lastStop
      .then(() => start.invoke({ file, file_path, workspace }))
      .then(({ url, error }): OfficeRun => {
        if (error || !url) return { phase: 'failed', code: error };
        return { phase: 'shown', url: resolveOfficePreviewUrl(url, docType, isDesktopApp()) };
      })
      .catch((error: unknown): OfficeRun => {
        const code = isBackendHttpError(error) ? error.code : undefined;
        return { phase: 'failed', code, message: getErrorMessage(error) };
      });
    void starting.then((result) => {
      stopListening();
      if (isWanted) setRun(result);
    });

    return () => {
      isWanted = false;
      stopListening();
      // After the start, which it could otherwise overtake. A server that hears no stop ends by itself.
      lastStop = starting
        .then(({ phase }) => (phase === 'shown' ? stop.invoke({ file, file_path }) : undefined))
        .catch(() => {});
    };
  }, [docType]);
  return run;
}
