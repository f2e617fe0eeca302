import type { Assistant } from '../../src/common/records/assistant.ts';

export function sampleAssistant(id: string, fields: Partial<Assistant> = {}): Assistant {
  return {
    id,
    name: id,
    source: 'user',
    enabled: true,
    sort_order: 0,
    agent_id: 'agent',
    agent_status: 'online',
    enabled_skills: [],
    custom_skill_names: [],
    prompts: [],
    models: [],
    team_selectable: true,
    ...fields,
  };
}
