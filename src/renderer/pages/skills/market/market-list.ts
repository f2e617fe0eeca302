import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type {
  MarketCallResult,
  MarketErrorCode,
  MarketSkill,
  MarketSource,
} from '../../../../common/records/skill-market.ts';
import { createStore } from '../../../base/react/store.ts';

export const SOURCE_LABELS: Record<MarketSource, string> = { skillhub: 'SkillHub', clawhub: 'ClawHub' };

interface ListState {
  source: MarketSource;
  query: string;
  items: MarketSkill[];
  cursor?: string;
  isLoading: boolean;
  error?: MarketErrorCode;
}

export function keyOf({ source, owner = '', slug }: MarketSkill): string {
  return `${source}/${owner}/${slug}`;
}

/** For a call that did not reach the host, as from a browser. */
export function orFailure<Data>(call: Promise<MarketCallResult<Data>>, error: MarketErrorCode = 'network') {
  return call.catch((): MarketCallResult<Data> => ({ ok: false, error }));
}

/** Only the answer to the latest request changes the list. */
export function createMarketList(list = ipcBridge.skillMarket.list.invoke) {
  const store = createStore<ListState>({ source: 'clawhub', query: '', items: [], isLoading: true });
  const change = (fields: Partial<ListState>) => store.update((state) => ({ ...state, ...fields }));
  let lastRequest = 0;

  /** Without a cursor the first page takes the place of what is shown, once it has come. */
  async function load(cursor?: string): Promise<void> {
    const request = ++lastRequest;
    const { source, query, items } = store.get();
    change({ isLoading: true, error: undefined });
    const answer = await orFailure(list({ source, query, cursor }));
    if (request !== lastRequest) return;
    if (!answer.ok) return change({ isLoading: false, error: answer.error });
    const all = [...(cursor === undefined ? [] : items), ...answer.data.items];
    const distinct = [...Map.groupBy(all, keyOf).values()].flatMap((same) => same.slice(0, 1));
    change({ isLoading: false, items: distinct, cursor: answer.data.cursor });
  }

  function choose(choice: Partial<Pick<ListState, 'source' | 'query'>>): Promise<void> {
    change({ ...choice, items: [], cursor: undefined });
    return load();
  }

  return { store, load, choose };
}
