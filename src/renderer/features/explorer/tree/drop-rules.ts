/*
 * Holds the rules for dragging items in the explorer, free of any UI state. One pair of functions
 * turns the dragged item into text and back; planDrop decides whether a drop copies, moves or is
 * refused. Within one attached folder a drop moves and between two it copies, and the modifier key
 * swaps the two.
 */
import { isKeyWithin, toExplorerKey } from '../../../../common/explorer-keys.ts';
import { type ExplorerFileRef, parentRef } from '../../../../common/records/explorer.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';

export const EXPLORER_DRAG_MIME = 'application/x-kestui-pe-ref';

export type DropOperation = 'copy' | 'move';

export interface ExplorerDragRef extends ExplorerFileRef {
  name: string;
  isDir: boolean;
}

export function encodeExplorerDragRef(ref: ExplorerDragRef): string {
  return JSON.stringify(ref);
}

/** Null for anything else, such as another program's drag. */
export function decodeExplorerDragRef(text: string): ExplorerDragRef | null {
  // All four fields must have the right type, and only these are copied, so extra fields in the
  // text are left behind.
  const value = parseJson(text);
  const { pe_id, relative_path, name, isDir } = isRecord(value) ? value : {};
  if (typeof pe_id !== 'string' || typeof relative_path !== 'string') return null;
  return typeof name === 'string' && typeof isDir === 'boolean' ? { pe_id, relative_path, name, isDir } : null;
}

/**
 * Alt on a Mac, Ctrl elsewhere.
 */
export function isTransferModifierPressed(event: { altKey: boolean; ctrlKey: boolean }, isMac: boolean): boolean {
  return isMac ? event.altKey : event.ctrlKey;
}

/** What a drop would do; nothing when it is refused. */
export function planDrop(source: ExplorerFileRef, destination: ExplorerFileRef, hasModifier: boolean) {
  const operation = resolveDropOperation(source.pe_id === destination.pe_id, hasModifier);
  return canDropInto(source, destination, operation) ? operation : undefined;
}

function resolveDropOperation(isSameFolder: boolean, hasModifier: boolean): DropOperation {
  // "Same folder" means the same pe_id. Same without modifier compares true with false and moves;
  // different without modifier compares false with false and copies.
  return isSameFolder === hasModifier ? 'copy' : 'move';
}

function canDropInto(source: ExplorerFileRef, destination: ExplorerFileRef, operation: DropOperation): boolean {
  const destinationKey = toExplorerKey(destination);
  // A root cannot be dragged, and a directory cannot go into its own content, such as src into
  // src/lib.
  if (!source.relative_path || isKeyWithin(destinationKey, toExplorerKey(source))) return false;
  // Moving an item to the directory it is already in would change nothing, but copying it there is
  // allowed.
  return operation === 'copy' || destinationKey !== toExplorerKey(parentRef(source));
}
