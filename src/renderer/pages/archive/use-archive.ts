import { useEffect, useMemo, useRef, useState } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { settleAll } from '../../base/values/settle-all.ts';
import { eventBus } from '../../state/events/event-bus.ts';
import { type ArchivedBlock, type ArchivedRow, buildArchivedBlocks, type FurtherPages } from './blocks.ts';

const FIRST_PAGE_SIZE = 5;
const FURTHER_PAGE_SIZE = 10;

const { sidebar } = ipcBridge;

export function useArchive() {
  // A refresh in the background would move the first pages away from under the further ones.
  const { data, error, mutate } = useSWR(
    'sidebar-archived',
    () => sidebar.get.invoke({ archived: true, limit: FIRST_PAGE_SIZE }),
    {
      revalidateOnFocus: false,
      revalidateOnReconnect: false,
      dedupingInterval: 0,
    },
  );
  const [further, setFurther] = useState<FurtherPages>({});
  const blocks = useMemo(() => buildArchivedBlocks(data?.groups ?? [], further), [data, further]);
  const reloads = useRef(0);
  const hasRestored = useRef(false);

  useEffect(
    () => () => {
      if (hasRestored.current) eventBus.emit('chat.history.refresh');
    },
    [],
  );

  async function reload(): Promise<void> {
    await mutate();
    reloads.current += 1;
    setFurther({});
  }

  /** Resolves to whether it went well. */
  async function carryOut(
    change: Promise<unknown>,
    logLine: string,
    successKey: string,
    failureKey: string,
  ): Promise<boolean> {
    const isDone = await change.then(
      () => true,
      (failure: unknown) => {
        console.error(logLine, failure);
        return false;
      },
    );
    // Also after a failure: another window may have restored or deleted what still stands here.
    await reload();
    if (isDone) toast.success(i18n.t(`settings.archived.${successKey}`));
    else toast.error(i18n.t(`settings.archived.${failureKey}`));
    return isDone;
  }

  async function loadMore({ continuations: [next] }: ArchivedBlock): Promise<void> {
    if (!next) return;
    const reloadsBefore = reloads.current;
    try {
      const page = await sidebar.items.invoke({ ...next, limit: FURTHER_PAGE_SIZE, archived: true });
      if (reloads.current !== reloadsBefore) return;
      setFurther((pages) => ({
        ...pages,
        [next.scope]: { ...page, items: [...(pages[next.scope]?.items ?? []), ...page.items] },
      }));
    } catch (failure) {
      console.error('Failed to load more archived items:', failure);
      toast.error(i18n.t('settings.archived.loadMoreFailed'));
    }
  }

  async function restore({ item_type, item_id }: ArchivedRow): Promise<void> {
    const restored = sidebar.unarchive.invoke({ item_type, item_id }).then(() => {
      hasRestored.current = true;
    });
    await carryOut(restored, 'Failed to restore archived item:', 'restoreSuccess', 'restoreFailed');
  }

  /** Never a project as a whole: another window may have archived more of it since the list was read. */
  async function deleteRows(rows: readonly ArchivedRow[]): Promise<void> {
    const failure = (await settleAll(rows, deleteItem)).find((result) => result.status === 'rejected');
    if (failure) throw failure.reason;
  }

  function deleteSelected(selected: ReadonlySet<string>): Promise<boolean> {
    return carryOut(
      deleteRows(blocks.flatMap(({ rows }) => rows.filter(({ key }) => selected.has(key)))),
      'Failed to delete selected archived items:',
      'deleteSelectedSuccess',
      'deleteFailed',
    );
  }

  return {
    blocks,
    isLoaded: data !== undefined,
    error,
    reload,
    loadMore,
    restore,
    deleteSelected,
    deleteOne: (row: ArchivedRow) =>
      carryOut(deleteItem(row), 'Failed to delete archived item:', 'deleteSuccess', 'deleteFailed'),
  };
}

async function deleteItem({ item_type, item_id }: ArchivedRow): Promise<void> {
  try {
    await sidebar.deleteArchivedItem.invoke({ item_type, item_id });
  } catch (error) {
    // Another window was quicker.
    if (!hasErrorCode(error, 'NOT_FOUND')) throw error;
  }
}
