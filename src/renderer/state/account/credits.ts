import { QUOTA_PER_CREDIT } from '../../../common/api/account.ts';
import { formatNumber } from '../../base/language/format.ts';

/** Writes an amount that is given in the service's own unit. */
export function formatCredits(quota: number, locale: string): string {
  return formatCreditCount(quota / QUOTA_PER_CREDIT, locale);
}

export function formatCreditCount(credits: number, locale: string): string {
  return formatNumber(credits, locale, { maximumFractionDigits: 3 });
}
