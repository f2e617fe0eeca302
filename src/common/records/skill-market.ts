export const MARKET_SOURCES = ['skillhub', 'clawhub'] as const;

export type MarketSource = (typeof MARKET_SOURCES)[number];

export interface MarketIdentity {
  source: MarketSource;
  slug: string;
  owner?: string;
}

export interface MarketSkill extends MarketIdentity {
  name: string;
  summary: string;
  version?: string;
  downloads: number;
  stars: number;
  tags: string[];
  iconUrl?: string;
  verified: boolean;
}

export interface MarketFile {
  path: string;
  size: number;
  sha256: string;
}

export interface MarketSkillDetail extends MarketSkill {
  files: MarketFile[];
  /** SKILL.md as it was published. */
  content: string;
}

export interface MarketListRequest {
  source: MarketSource;
  query?: string;
  cursor?: string;
}

export interface MarketListPage {
  items: MarketSkill[];
  /** Absent on the last page. */
  cursor?: string;
}

export interface MarketInstallRequest extends MarketIdentity {
  /** The one that the user looked at. */
  version?: string;
}

export type MarketErrorCode = 'invalid' | 'network' | 'busy' | 'conflict' | 'install' | 'unconfigured';

export type MarketCallResult<Data> = { ok: true; data: Data } | { ok: false; error: MarketErrorCode };
