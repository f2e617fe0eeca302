/*
 * Turns native drag, drop and paste events on the explorer tree into transfers of nodes and
 * imports of system files. The start of a drag keeps its source in a ref and also writes it,
 * encoded, into the drag's data; hovering judges by the ref, the drop by the decoded data. Both
 * ask the same planning function, so the cursor shows what a drop would do. A drop without a
 * decodable node counts as one of system files.
 */
import { type ClipboardEvent, type DragEvent, useRef, useState } from 'react';
import { type ExplorerKey, parseExplorerKey } from '../../../../common/explorer-keys.ts';
import { type ExplorerFileRef, parentRef } from '../../../../common/records/explorer.ts';
import { isMacPlatform } from '../../../base/platform/platform.ts';
import { getDroppedFiles } from '../../../state/uploads/dropped-files.ts';
import {
  decodeExplorerDragRef,
  EXPLORER_DRAG_MIME,
  type ExplorerDragRef,
  encodeExplorerDragRef,
  isTransferModifierPressed,
  planDrop,
} from './drop-rules.ts';
import type { ExplorerRow } from './model.ts';
import type { ExplorerNodeOperations } from './operations.ts';

/** Dragging nodes, and dropping or pasting the system's files. The tree's empty space stands for the workspace. */
export function useTreeDrag(operations: ExplorerNodeOperations, workspacePeId: string | undefined) {
  // A drag's data can be read only at its drop.
  const dragged = useRef<ExplorerDragRef>(null);
  const [targetKey, setTargetKey] = useState<ExplorerKey>();
  const workspace = workspacePeId ? { pe_id: workspacePeId, relative_path: '' } : undefined;
  // The modifier is read from the event at hand, so pressing or releasing it in mid-drag changes
  // the outcome.
  const plan = (event: DragEvent, source: ExplorerFileRef, destination: ExplorerFileRef) =>
    planDrop(source, destination, isTransferModifierPressed(event, isMacPlatform()));

  async function importFiles(transfer: DataTransfer, destination: ExplorerFileRef): Promise<void> {
    // A file without a path adds an empty list and so vanishes: paths '/a', '' and '/b' leave '/a'
    // and '/b'.
    const paths = (await getDroppedFiles(transfer)).flatMap(({ path }) => path || []);
    if (paths.length > 0) operations.onImportFiles(destination, paths);
  }

  function acceptDrops(destination: ExplorerFileRef, key?: ExplorerKey) {
    return {
      onDragOver(event: DragEvent): void {
        event.preventDefault();
        event.stopPropagation();
        // With no node of this tree under way, the drag is taken for files, which are copied. A
        // plan that allows nothing shows 'none' and clears the highlight.
        const effect = dragged.current ? plan(event, dragged.current, destination) : 'copy';
        event.dataTransfer.dropEffect = effect ?? 'none';
        setTargetKey(effect && key);
      },
      // Clears the mark only while it is this row's own, so a late leave cannot wipe one that
      // another row has set.
      onDragLeave: () => setTargetKey((current) => (current === key ? undefined : current)),
      onDrop(event: DragEvent): void {
        event.preventDefault();
        event.stopPropagation();
        endDrag();
        const source = decodeExplorerDragRef(event.dataTransfer.getData(EXPLORER_DRAG_MIME));
        const operation = source && plan(event, source, destination);
        if (!source) void importFiles(event.dataTransfer, destination);
        else if (operation) operations.onTransfer(source, destination, operation);
      },
    };
  }

  function endDrag(): void {
    dragged.current = null;
    setTargetKey(undefined);
  }

  function getRowProps({ key, title, isLeaf, role }: ExplorerRow) {
    const ref = parseExplorerKey(key);
    // A leaf stands for its parent folder as the destination, yet the highlight stays on the
    // leaf's own key.
    return {
      ...acceptDrops(isLeaf ? parentRef(ref) : ref, key),
      draggable: !role,
      onDragEnd: endDrag,
      onDragStart({ dataTransfer }: DragEvent): void {
        dragged.current = { ...ref, name: title, isDir: !isLeaf };
        dataTransfer.setData(EXPLORER_DRAG_MIME, encodeExplorerDragRef(dragged.current));
        dataTransfer.effectAllowed = 'copyMove';
      },
    };
  }

  const areaProps = workspace && {
    ...acceptDrops(workspace),
    onPaste: ({ clipboardData }: ClipboardEvent) => void importFiles(clipboardData, workspace),
  };
  return { targetKey, getRowProps, areaProps };
}
