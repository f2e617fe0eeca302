import {
  convertToExcalidrawElements,
  exportToBlob,
  FONT_FAMILY,
  getCommonBounds,
  getDataURL,
  restoreElements,
} from '@excalidraw/excalidraw';
import type { ExcalidrawElement, FileId } from '@excalidraw/excalidraw/element/types';
import type { BinaryFileData, BinaryFiles, ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import { trustPeer } from '../common/bridge/endpoints.ts';
import { host } from './host.ts';
import { composeText, normalizeText } from './text-result.ts';

/** The id of the element that is the delivered version. Its file has the canvas's own, which it keeps in copies elsewhere. */
const SOURCE_ID = 'source';
const TEXT_WIDTH = 640;

interface Scene {
  elements: readonly ExcalidrawElement[];
  files: BinaryFiles;
}

type Source = { kind: 'image'; width: number; height: number } | { kind: 'text'; text: string };

export interface OpenCanvas {
  id: string;
  name: string;
  scene: Scene;
  source?: Source;
}

export async function openCanvas(id: string): Promise<OpenCanvas> {
  const { name, scene, sourceMime, isOwn } = await host.read<Scene>(id);
  if (!sourceMime) return { id, name, scene: scene ?? { elements: [], files: {} } };

  const content = new Blob([await host.readSource(id)], { type: sourceMime });
  const { source, elements, files } = await (sourceMime.startsWith('image/') ? placeImage : placeText)(content, id);
  // One's own canvas gives no next version, and is left like the others.
  const shown = isOwn ? {} : { source };
  const stored = scene?.elements.map((element) => renameFile(element, files[id]));
  return { id, name, ...shown, scene: { elements: stored ?? elements, files: { ...scene?.files, ...files } } };
}

/** Earlier versions gave the picture the same name on each canvas. */
function renameFile(element: ExcalidrawElement, file: BinaryFileData | undefined): ExcalidrawElement {
  const isNamedAsBefore = file && element.type === 'image' && element.fileId === SOURCE_ID;
  return isNamedAsBefore ? { ...element, fileId: file.id } : element;
}

/** Without the delivered picture, which the host has, and without pictures that are no longer on the canvas. */
export function toStoredScene(canvasId: string, elements: readonly ExcalidrawElement[], files: BinaryFiles): Scene {
  const shown = elements.filter(({ isDeleted }) => !isDeleted);
  const usedIds = shown.flatMap((element): unknown[] => (element.type === 'image' ? [element.fileId] : []));
  const used = Object.entries(files).filter(([id]) => id !== canvasId && usedIds.includes(id));
  return { elements: shown, files: Object.fromEntries(used) };
}

/** The content of the next version; nothing when only the layout differs from the source. */
export async function exportResult(source: Source, drawing: ExcalidrawImperativeAPI): Promise<Blob | undefined> {
  const elements = drawing.getSceneElements();
  const original = elements.find(({ id }) => id === SOURCE_ID);
  if (source.kind === 'text') {
    const notes = elements
      .filter((element) => element !== original)
      .toSorted((a, b) => a.y - b.y || a.x - b.x)
      .flatMap((element) => (element.type === 'text' ? element.originalText : []));
    const text = composeText(source.text, original?.type === 'text' ? original.originalText : '', notes);
    return text === undefined ? undefined : new Blob([text]);
  }

  if (elements.length === 0) throw new Error('The canvas is empty');
  if (elements.length === 1 && original && showsSourceAsItIs(original, source)) return undefined;
  // What is drawn beside the picture needs paper under it; within it, what was transparent stays so.
  const exportBackground = !original || String(getCommonBounds(elements)) !== String(getCommonBounds([original]));
  const appState = { exportBackground, exportWithDarkMode: false, viewBackgroundColor: 'white' };
  return exportToBlob({ elements, files: drawing.getFiles(), appState, exportPadding: 0, mimeType: 'image/png' });
}

function showsSourceAsItIs(element: ExcalidrawElement, { width, height }: { width: number; height: number }): boolean {
  if (element.type !== 'image' || element.crop || element.roundness || element.scale.includes(-1)) return false;
  return element.angle === 0 && element.opacity === 100 && element.width === width && element.height === height;
}

async function placeImage(content: Blob, canvasId: string): Promise<Scene & { source: Source }> {
  const image = Object.assign(new Image(), { src: await getDataURL(content) });
  await image.decode();
  const size = { width: image.naturalWidth, height: image.naturalHeight };
  const file: BinaryFileData = trustPeer({ id: canvasId, mimeType: content.type, dataURL: image.src, created: 0 });
  const fileId: FileId = file.id;
  // Locked, so that drawing on it does not move it.
  const skeleton = {
    type: 'image',
    id: SOURCE_ID,
    x: 0,
    y: 0,
    fileId,
    status: 'saved',
    locked: true,
    ...size,
  } as const;
  const elements = convertToExcalidrawElements([skeleton], { regenerateIds: false });
  return { source: { kind: 'image', ...size }, elements, files: { [canvasId]: file } };
}

async function placeText(content: Blob): Promise<Scene & { source: Source }> {
  const text = await content.text();
  // A font of the system can be measured at once.
  const font = { fontFamily: FONT_FAMILY.Helvetica, fontSize: 16 };
  const skeleton = { type: 'text', id: SOURCE_ID, x: 0, y: 0, text: normalizeText(text), ...font } as const;
  const unwrapped = convertToExcalidrawElements([skeleton], { regenerateIds: false });
  const narrowed = unwrapped.map((element) => ({ ...element, autoResize: false, width: TEXT_WIDTH }));
  const elements = restoreElements(narrowed, null, { refreshDimensions: true, repairBindings: true });
  return { source: { kind: 'text', text }, elements, files: {} };
}
