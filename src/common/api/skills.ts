/*
 * Builds the calls that read and write assistant rules, import, list and delete skills, and look
 * for skills in outside folders. Nearly all go to the backend over HTTP; listing and reading a
 * skill's files chooses between host and backend at each call, and the market's list, detail and
 * install calls are bridge providers, which the host answers.
 */
import { httpDelete, httpGet, httpPost, type OpenParams } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { bridge } from '../bridge/bridge.ts';
import type { SkillImportLimits, SkillImportRecord, SkillImportResult, SkillInfo } from '../records/skill.ts';
import type {
  MarketCallResult,
  MarketIdentity,
  MarketInstallRequest,
  MarketListPage,
  MarketListRequest,
  MarketSkillDetail,
} from '../records/skill-market.ts';
import { listSkillFiles, readSkillFile } from './skill-files.ts';

/**
 * One route for three calls: get lists the paths, post adds one, and delete names the one to
 * remove in the query.
 */
const EXTERNAL_PATHS = '/api/skills/external-paths';

/**
 * Used to read and write a rule. Deleting takes no `locale`, only the assistant's id.
 */
type OfRule = { assistant_id: string; locale?: string };

const importSkills = httpPost<SkillImportResult, { skill_path: string }>('/api/skills/import');

/**
 * `ipcBridge` spreads this object into `fs` after `files`, so a key added here replaces one of the
 * same name there. `importSkill` and `importSkills` are the same descriptor.
 */
export const skills = {
  readBuiltinRule: httpPost<string, OpenParams>('/api/skills/builtin-rule'),
  readBuiltinSkill: httpPost<string, OpenParams>('/api/skills/builtin-skill'),
  /** Unless `exact`, the text of another language stands in for a missing one. */
  readAssistantRule: httpPost<string, OfRule & { exact?: boolean }>('/api/skills/assistant-rule/read'),
  writeAssistantRule: httpPost<void, OfRule & { content: string }>('/api/skills/assistant-rule/write'),
  deleteAssistantRule: httpDelete<void, { assistant_id: string }>(
    ({ assistant_id }) => path`/api/skills/assistant-rule/${assistant_id}`,
  ),
  listAvailableSkills: httpGet<SkillInfo[]>('/api/skills'),
  /** Answers the conversation's own copies of these skills, and makes those that it lacks. */
  materializeSkillsForAgent: httpPost<SkillInfo[], { conversation_id: string; skills: readonly string[] }>(
    '/api/skills/materialize-for-agent',
  ),
  readSkillInfo: httpPost<unknown, OpenParams>('/api/skills/info'),
  importSkill: importSkills,
  importSkills,
  scanForSkills: httpPost<unknown[], OpenParams>('/api/skills/scan'),
  detectCommonSkillPaths: httpGet<unknown[]>('/api/skills/detect-paths'),
  detectAndCountExternalSkills: httpGet<unknown[]>('/api/skills/detect-external'),
  listSkillImportHistory: httpGet<SkillImportRecord[]>('/api/skills/import-history'),
  getSkillImportLimits: httpGet<SkillImportLimits>('/api/skills/import-limits'),
  deleteSkill: httpDelete<void, { skill_name: string }>(({ skill_name }) => path`/api/skills/${skill_name}`),
  getSkillPaths: httpGet<unknown>('/api/skills/paths'),
  getCustomExternalPaths: httpGet<unknown[]>(EXTERNAL_PATHS),
  addCustomExternalPath: httpPost<void, OpenParams>(EXTERNAL_PATHS),
  removeCustomExternalPath: httpDelete<void, { path: string }>(
    (params) => EXTERNAL_PATHS + uriQuery({ path: params.path }),
  ),
  enableSkillsMarket: httpPost('/api/skills/market/enable'),
  disableSkillsMarket: httpPost('/api/skills/market/disable'),
  listSkillFiles,
  readSkillFile,
};

/**
 * These calls need a provider registered under the same name to answer them. Switching the market
 * on or off is not done here but by the backend calls in `skills`.
 */
export const skillMarket = {
  list: bridge.buildProvider<MarketCallResult<MarketListPage>, MarketListRequest>('skills.market.list'),
  detail: bridge.buildProvider<MarketCallResult<MarketSkillDetail>, MarketIdentity>('skills.market.detail'),
  install: bridge.buildProvider<MarketCallResult<string[]>, MarketInstallRequest>('skills.market.install'),
};
