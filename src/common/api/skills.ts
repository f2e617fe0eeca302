import { httpDelete, httpGet, httpPost, type OpenParams } from '../backend-client/descriptors.ts';
import { path, uriQuery } from '../backend-client/path.ts';
import { bridge } from '../bridge/bridge.ts';
import type { OkAnswer } from '../records/host-answer.ts';
import type { SkillInfo } from '../records/skill.ts';
import { listSkillFiles, readSkillFile } from './skill-files.ts';

const EXTERNAL_PATHS = '/api/skills/external-paths';

type OfRule = { assistant_id: string; locale?: string };
type MarketSkillRef = { source: string; slug: string; owner?: string; version?: string };

const importSkills = httpPost<
  { skill_names?: string[]; skill_name?: string; failed?: unknown[] },
  { skill_path: string }
>('/api/skills/import');

export const skills = {
  readBuiltinRule: httpPost<string, OpenParams>('/api/skills/builtin-rule'),
  readBuiltinSkill: httpPost<string, OpenParams>('/api/skills/builtin-skill'),
  readAssistantRule: httpPost<string, OfRule>('/api/skills/assistant-rule/read'),
  writeAssistantRule: httpPost<void, OfRule & { content: string }>('/api/skills/assistant-rule/write'),
  deleteAssistantRule: httpDelete<void, { assistant_id: string }>(
    ({ assistant_id }) => path`/api/skills/assistant-rule/${assistant_id}`,
  ),
  listAvailableSkills: httpGet<SkillInfo[]>('/api/skills'),
  materializeSkillsForAgent: httpPost<unknown, OpenParams>('/api/skills/materialize-for-agent'),
  readSkillInfo: httpPost<unknown, OpenParams>('/api/skills/info'),
  importSkill: importSkills,
  importSkills,
  scanForSkills: httpPost<unknown[], OpenParams>('/api/skills/scan'),
  detectCommonSkillPaths: httpGet<unknown[]>('/api/skills/detect-paths'),
  detectAndCountExternalSkills: httpGet<unknown[]>('/api/skills/detect-external'),
  listSkillImportHistory: httpGet<unknown[]>('/api/skills/import-history'),
  getSkillImportLimits: httpGet<{ max_file_bytes: number; max_total_bytes: number }>('/api/skills/import-limits'),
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

export const skillMarket = {
  list: bridge.buildProvider<OkAnswer, { source: string; query?: string; cursor?: string }>('skills.market.list'),
  detail: bridge.buildProvider<OkAnswer, MarketSkillRef>('skills.market.detail'),
  install: bridge.buildProvider<OkAnswer, MarketSkillRef>('skills.market.install'),
};
