/*
 * Sums up a wallet for display and keeps it current by polling. One closure holds the flags and
 * timers; the interval, the change notices and the follow-ups all end in `refresh`, which lets one
 * fetch run at a time.
 */
import type { WalletSummary } from '../../../common/api/account.ts';

const REFRESH_MS = 15_000;
const GATHER_MS = 150;
/** The service settles a call some time after its end. */
const FOLLOW_UPS_MS = [1_500, 4_000];

export function summarizeWallet({ subscriptions, plans }: WalletSummary, nowMs = Date.now()) {
  // `end_time` is in seconds and `nowMs` in milliseconds. A subscription that ends exactly now no
  // longer counts.
  const running = subscriptions.filter(({ subscription }) => subscription.end_time > nowMs / 1000);
  const [active] = running;
  return {
    planQuota: running.reduce((sum, { subscription: one }) => sum + Math.max(0, one.amount_total - one.amount_used), 0),
    plan: active && (active.plan ?? plans.find(({ id }) => id === active.subscription.plan_id)),
    endsAtMs: active && active.subscription.end_time * 1000,
  };
}

/** Keeps a wallet fresh until `stop`. `show` gets nothing for a fetch that failed. */
export function followWallet(
  fetchWallet: () => Promise<WalletSummary | undefined>,
  show: (wallet: WalletSummary | undefined) => void,
  isHidden: () => boolean,
) {
  let isStopped = false;
  let isFetching = false;
  let isQueued = false;
  let gathering: ReturnType<typeof setTimeout> | undefined;
  let followUps: ReturnType<typeof setTimeout>[] = [];

  async function refresh(): Promise<void> {
    if (isStopped || isHidden()) return;
    // Calls during a fetch only set this mark, so ten of them lead to one more fetch.
    isQueued = isFetching;
    if (isFetching) return;
    isFetching = true;
    const wallet = await fetchWallet().catch(() => undefined);
    isFetching = false;
    // A fetch still under way at `stop` ends here without being shown.
    if (!isStopped) show(wallet);
    if (isQueued) await refresh();
  }

  function noteChange(): void {
    // Later changes in a burst do not push this timer back, while the follow-ups below restart
    // with each change.
    gathering ??= setTimeout(() => {
      gathering = undefined;
      void refresh();
    }, GATHER_MS);
    for (const timer of followUps) clearTimeout(timer);
    followUps = FOLLOW_UPS_MS.map((delayMs) => setTimeout(refresh, delayMs));
  }

  function stop(): void {
    isStopped = true;
    clearInterval(interval);
    for (const timer of [gathering, ...followUps]) clearTimeout(timer);
  }

  const interval = setInterval(refresh, REFRESH_MS);
  void refresh();
  return { refresh, noteChange, stop };
}
