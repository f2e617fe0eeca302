import type { MarketSource } from '../../../common/records/skill-market.ts';

export interface MarketSettings {
  /** The origin of each registry that is set up. */
  bases: Record<MarketSource, string | undefined>;
  /** The registries serve files from hosts below this domain. */
  storageDomain?: string;
}

export function readMarketSettings(env: NodeJS.ProcessEnv): MarketSettings {
  const originOf = (address = '') => URL.parse(address)?.origin;
  return {
    bases: { skillhub: originOf(env.ORVEL_SKILLHUB_URL), clawhub: originOf(env.ORVEL_CLAWHUB_URL) },
    storageDomain: env.ORVEL_SKILL_STORAGE_DOMAIN?.toLowerCase(),
  };
}

export function isAllowedDownload(url: URL, { bases, storageDomain }: MarketSettings): boolean {
  if (url.username || url.password) return false;
  const isRegistry = Object.values(bases).includes(url.origin);
  // A registry that is set up on this machine needs no certificate.
  if (isRegistry && url.hostname === '127.0.0.1') return true;
  if (url.protocol !== 'https:' || url.port !== '') return false;
  const domains = [storageDomain, URL.parse(bases.clawhub ?? '')?.hostname];
  return isRegistry || domains.some((domain) => domain && url.hostname.endsWith(`.${domain}`));
}
