/*
 * Hands a view the wallet, its summary and a formatter, and keeps them current through
 * followWallet. The effect ties that follower to window focus, page visibility and the host's
 * balance events, and undoes all of it on cleanup.
 */
import { useEffect, useReducer, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import type { WalletSummary } from '../../../common/api/account.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { formatCredits } from './credits.ts';
import { followWallet, summarizeWallet } from './wallet.ts';

const { commerce, balanceChanged } = ipcBridge.rezuAccount;

/**
 * Derived from the hook, so a field added to its return value appears here by itself.
 */
export type Wallet = ReturnType<typeof useWallet>;

/** The account's balances, kept fresh while the view is there. */
export function useWallet() {
  const { language } = useTranslation().i18n;
  const { key } = useLocation();
  const [state, setState] = useState<{ wallet?: WalletSummary; hasFailed?: boolean }>({});
  // Only a counter: raising it reruns the effect, which stops the old follower and begins a new
  // one.
  const [round, restart] = useReducer((count: number) => count + 1, 0);

  useEffect(() => {
    const { refresh, noteChange, stop } = followWallet(
      async () => (await commerce.invoke({ kind: 'wallet' })).wallet,
      (wallet) => setState({ wallet, hasFailed: !wallet }),
      () => document.hidden,
    );
    // One abort removes both listeners. The effect also reruns when the location key changes, so
    // navigation sets up a fresh follower.
    const listening = new AbortController();
    addEventListener('focus', refresh, { signal: listening.signal });
    document.addEventListener('visibilitychange', refresh, { signal: listening.signal });
    const stopHearing = balanceChanged.on(noteChange);
    return () => {
      listening.abort();
      stopHearing();
      stop();
    };
  }, [key, round]);

  const toCredits = (quota: number | undefined) => (quota === undefined ? '—' : formatCredits(quota, language));
  return { ...state, summary: state.wallet && summarizeWallet(state.wallet), toCredits, restart: () => restart() };
}
