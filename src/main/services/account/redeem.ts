import { type AccountApi, ServiceError } from './client.ts';

type Api = Pick<AccountApi, 'redeem' | 'listRedemptions'>;

/**
 * Redeems codes. One works once, so when its answer was lost on the way, the service refuses the next try. Whether the
 * first was taken can then only be seen from a redemption that has come since.
 */
export function createRedeemer() {
  let unanswered: { api: Api; code: string; formerIds: string[] } | undefined;

  return async (api: Api, code: string): Promise<void> => {
    const listIds = async () => (await api.listRedemptions()).map(({ id }) => id);
    const earlier = unanswered?.api === api && unanswered.code === code ? unanswered : undefined;
    const formerIds = earlier?.formerIds ?? (await listIds());
    unanswered = { api, code, formerIds };
    try {
      await api.redeem(code);
    } catch (error) {
      const isRefused = error instanceof ServiceError && error.status !== undefined && error.status < 500;
      const isTaken = (earlier || !isRefused) && (await listIds()).some((id) => !formerIds.includes(id));
      if (isRefused) unanswered = undefined;
      if (!isTaken) throw error;
    }
    unanswered = undefined;
  };
}
