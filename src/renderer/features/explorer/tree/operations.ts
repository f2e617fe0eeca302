/*
 * Carries out what the tree's menu, drags and name dialog ask for, through the IPC bridge or the
 * file monitor's client. createNodeOperations binds the handlers to one project and chat. Naming
 * takes two steps: a handler passes a request to askName, and submitName later does the work with
 * the typed name. Outcomes are reported as toasts, and new or transferred items are then shown
 * through the explorer store.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { childRef, type ExplorerFileRef, parentRef } from '../../../../common/records/explorer.ts';
import { dialog, toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { getFsMonitorClient } from '../../../state/explorer/fs-client.ts';
import { makeProjectFileRef } from '../../../state/files/file-ref.ts';
import { moveWithTabs } from '../../../state/preview-tabs/follow-move.ts';
import type { DropOperation } from './drop-rules.ts';
import { openProjectFile } from './open-file.ts';
import { explorerStore } from './store.ts';

export interface ExplorerItem extends ExplorerFileRef {
  name: string;
  isFile: boolean;
}

/** `item` is what is renamed, or the directory that gets the new one. */
export interface NameRequest {
  mode: 'rename' | 'newFile' | 'newDir';
  item: ExplorerItem;
}

interface OperationContext {
  projectId: string;
  /** The chat that files can be added to. */
  conversationId: string | null;
  askName(request: NameRequest): void;
  reloadProject(): Promise<unknown>;
}

/**
 * Derived from the return value, so a new handler below becomes part of the type by itself.
 */
export type ExplorerNodeOperations = ReturnType<typeof createNodeOperations>;

const text = (key: string, values: Record<string, unknown> = {}) => i18n.t(`conversation.explorer.${key}`, values);
/**
 * Returns a handler for a rejected promise. The message is translated when the handler is made,
 * not when the failure comes.
 */
const failWith = (message: string) => () => toast.error(message);
/**
 * Strips fields such as name and isFile, so that only the ref is sent.
 */
const toRef = ({ pe_id, relative_path }: ExplorerFileRef) => ({ pe_id, relative_path });

/** Each reports its own failure and changes nothing in the tree, which shows only what the backend then reports. */
export function createNodeOperations({ projectId, conversationId, askName, reloadProject }: OperationContext) {
  return {
    onOpenFile: openProjectFile,
    // This and the next two only ask for a name; nothing changes on disk until submitName runs.
    onRename: (item: ExplorerItem) => askName({ mode: 'rename', item }),
    onNewFile: (item: ExplorerItem) => askName({ mode: 'newFile', item }),
    onNewDir: (item: ExplorerItem) => askName({ mode: 'newDir', item }),
    onDelete: confirmRemoval,
    onAddToChat: conversationId ? (item: ExplorerItem) => addToChat(item, conversationId) : undefined,
    // A root has no path relative to itself, so "." is copied.
    onCopyRelativePath: (item: ExplorerItem) => reportCopy(copyText(item.relative_path || '.')),
    onCopyAbsolutePath: (item: ExplorerItem) => reportCopy(ipcBridge.fs.copyAbsolutePath.invoke(toRef(item))),
    onImportFiles: importFiles,
    onTransfer: transfer,

    onRevealInFolder(item: ExplorerItem): void {
      ipcBridge.fs.reveal
        .invoke(toRef(item))
        .catch(failWith(i18n.t('conversation.workspace.contextMenu.revealFailed')));
    },

    // The error handler stands beside reloadProject, not after it, so "remove failed" is shown
    // only when the removal itself failed.
    onRemoveRoot({ pe_id }: ExplorerItem): void {
      ipcBridge.project.removeFolder
        .invoke({ project_id: projectId, pe_id })
        .then(reloadProject, failWith(text('removeFailed')));
    },
  };
}

/** Answers whether the question is settled: done, or nothing to do. */
export async function submitName({ mode, item }: NameRequest, typed: string): Promise<boolean> {
  const name = typed.trim();
  // A rename stays in the item's own directory: src/a.ts with "b.ts" typed becomes src/b.ts. A new
  // item goes inside the given directory.
  const target = childRef(mode === 'rename' ? parentRef(item) : item, name);
  // A blank name, or a rename to the same name, settles the question without a request.
  if (!name || target.relative_path === item.relative_path) return true;
  const client = getFsMonitorClient();
  try {
    if (mode === 'rename') {
      // moveWithTabs is given the old ref and a request that resolves to the new one, so the
      // rename is sent from inside it.
      await moveWithTabs(item, async () => {
        await client.request('fs/rename', { from: toRef(item), to: target });
        return target;
      });
    } else if (mode === 'newFile') await client.request('fs/createFile', { file: target });
    else await client.request('fs/mkdir', { dir: target });
  } catch {
    toast.error(text(`${mode}Failed`));
    // The question is not settled, so the caller learns that the name was not taken.
    return false;
  }
  // Unfolds the way to the new item and selects it; a rename leaves the selection to itself.
  if (mode !== 'rename') explorerStore.showItem(target);
  return true;
}

function confirmRemoval(item: ExplorerItem): void {
  dialog.confirm({
    title: i18n.t('common.confirmDelete'),
    content: text('deleteConfirm', { name: item.name }),
    okText: i18n.t('common.delete'),
    cancelText: i18n.t('common.cancel'),
    okButtonProps: { danger: true },
    // The catch turns a failure into a toast, so the promise handed to the dialog resolves in both
    // cases.
    onOk: () =>
      getFsMonitorClient()
        .request('fs/remove', { target: toRef(item) })
        .catch(failWith(i18n.t('common.deleteFailed'))),
  });
}

function addToChat({ pe_id, relative_path, name, isFile }: ExplorerItem, conversationId: string): void {
  const items = [{ path: relative_path, name, isFile, chatRef: makeProjectFileRef(pe_id, relative_path) }];
  // Only the kind of chat that is open listens.
  for (const family of ['acp', 'codex', 'kestrix'] as const) {
    // Emitted once per family with the conversation's id, which listeners can use to tell whether
    // the files are meant for them.
    eventBus.emit(`${family}.selected.file.append`, items, conversationId);
  }
  toast.success(text('addedToChat', { name }));
}

/**
 * Both ways of copying, by the clipboard helper and by the bridge, end in the same two toasts.
 */
function reportCopy(copying: Promise<void>): void {
  copying.then(() => toast.success(text('pathCopied')), failWith(text('copyFailed')));
}

function importFiles(target: ExplorerFileRef, paths: string[]): void {
  ipcBridge.fs.copyFilesToProject.invoke({ file_paths: paths, target }).then(
    ({ copied_files: { length: copied }, failed_files: { length: failed } }) => {
      // If all fail it is an error; with 2 copied and 1 failed it is a warning that gives both
      // counts; if all succeed it names the count. With neither copied nor failed files nothing is
      // shown.
      if (failed > 0 && copied === 0) toast.error(text('importFailed'));
      else if (failed > 0) toast.warning(text('importPartialFailed', { failed, copied }));
      else if (copied > 0) toast.success(text('imported', { count: copied }));
    },
    failWith(text('importFailed')),
  );
}

/**
 * The request is fs/copy or fs/move by the operation's name. The ref shown afterwards is the one
 * the backend answers with, not one worked out from the source name.
 */
function transfer(source: ExplorerFileRef, destination: ExplorerFileRef, operation: DropOperation): void {
  const request = async () => {
    const { to } = await getFsMonitorClient().request(`fs/${operation}`, { from: toRef(source), to_dir: destination });
    return to;
  };
  // Only a move goes through moveWithTabs, since a copy leaves the source where it is. showItem
  // can be passed bare because it does not use "this".
  (operation === 'move' ? moveWithTabs(source, request) : request()).then(
    explorerStore.showItem,
    failWith(text(`${operation}NodeFailed`)),
  );
}
