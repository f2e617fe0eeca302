import { getHostApi } from '../../../common/host-interface.ts';

export interface WindowScreenshot {
  filename: string;
  data: Uint8Array<ArrayBuffer>;
  type: string;
}

/** Nothing in a browser, which cannot take a picture of itself. */
export async function captureWindowScreenshot(): Promise<WindowScreenshot | undefined> {
  try {
    const picture = await getHostApi()?.captureFeedbackScreenshot?.();
    return picture ? { filename: picture.filename, data: new Uint8Array(picture.data), type: 'image/png' } : undefined;
  } catch {
    // The dialog is of use without a picture too.
    return undefined;
  }
}
