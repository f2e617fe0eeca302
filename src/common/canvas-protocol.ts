/**
 * What the window, the host and the canvas page say to each other. The page has an origin of its own, and its address
 * ends in "#<id>" when it is to show one canvas. Relative to that address the host answers:
 *
 *   api/canvases             GET the user's own canvases; POST {name} makes one
 *   api/canvases/:id         GET; PUT {name, scene}; DELETE
 *   api/canvases/:id/source  GET the bytes of the version that it was opened from
 *   api/canvases/:id/result  PUT the bytes of the next version; DELETE when there is nothing new
 */

export interface CanvasSummary {
  id: string;
  name: string;
  updatedAt: number;
  /** Only of a canvas that was opened from a picture or text. */
  sourceMime?: string;
  /** The canvas belongs to the user all the same, and not to a conversation's delivered version. */
  isOwn?: boolean;
}

export interface CanvasRecord extends CanvasSummary {
  /** The page's own; absent until it is first saved. */
  scene?: unknown;
}

export const CANVAS_TEXT_KEYS = {
  title: 'settings.media.canvas',
  create: 'settings.media.canvasNew',
  untitled: 'settings.media.canvasUntitled',
  empty: 'settings.canvas.emptyTitle',
  name: 'settings.canvas.name',
  saved: 'settings.media.saved',
  saving: 'settings.media.saving',
  returnHome: 'common.canvasReturnHome',
  menu: 'common.more',
  notSaved: 'common.canvasReturnFailed',
  remove: 'common.delete',
  confirmRemove: 'common.confirmDelete',
  failed: 'common.error',
  retry: 'common.retry',
};

export interface CanvasLook {
  theme: 'light' | 'dark';
  language: string;
  direction: string;
  /** Values of the theme's CSS variables, by name. */
  variables: Record<string, string>;
  /** By the names of `CANVAS_TEXT_KEYS`. */
  texts: Record<string, string>;
}

/** The page posts this to the window once it listens, and gets its look. */
export const CANVAS_READY = 'canvas-ready';

/** "save" and "export" come with a port, on which the page answers whether scene, or scene and result, are stored. */
export type CanvasMessage = { type: 'look'; look: CanvasLook } | { type: 'save' | 'export' };
