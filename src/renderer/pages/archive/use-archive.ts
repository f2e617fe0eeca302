import { useEffect, useMemo, useRef, useState } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { eventBus } from '../../state/events/event-bus.ts';
import {
  type ArchivedBlock,
  type ArchivedRow,
  buildArchivedBlocks,
  type FurtherPages,
  planDeletion,
} from './blocks.ts';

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
    try {
      await change;
    } catch (failure) {
      console.error(logLine, failure);
      toast.error(i18n.t(`settings.archived.${failureKey}`));
      return false;
    }
    await reload();
    toast.success(i18n.t(`settings.archived.${successKey}`));
    return true;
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

  function deleteSelected(selected: ReadonlySet<string>): Promise<boolean> {
    const { projectIds, rows } = planDeletion(blocks, selected);
    const requests = [
      ...projectIds.map((project_id) => sidebar.deleteArchivedProject.invoke({ project_id })),
      ...rows.map(deleteItem),
    ];
    return carryOut(
      Promise.all(requests),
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

function deleteItem({ item_type, item_id }: ArchivedRow): Promise<void> {
  return sidebar.deleteArchivedItem.invoke({ item_type, item_id });
}
