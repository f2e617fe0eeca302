/** How most of the host's providers report their outcome. */
export interface SuccessAnswer<Data = undefined> {
  success: boolean;
  data?: Data;
  /** Why it failed. */
  msg?: string;
}

/** How the media studio and the canvas report their outcome. */
export type OkAnswer<Data = unknown> = { ok: true; data: Data } | { ok: false; error: string };
