/*
 * Builds the MCP server with the butler's basic tools: describing the setup, checking a model and
 * creating an assistant. The handlers pass their input to the services in `ButlerParts` and wrap
 * what comes back with `toToolResult`. What the description reveals is chosen field by field,
 * because the answer leaves for a model. Further tools may be registered on the returned server
 * before it is used.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { toToolResult } from '../../../common/tool-result.ts';
import type { Folders } from '../../base/process/options.ts';
import type { AgentService } from '../../data/agents/service.ts';
import type { AssistantService } from '../../data/assistants/service.ts';
import type { McpServers } from '../../data/mcp/service.ts';
import type { ProviderManagement } from '../../data/providers/service.ts';
import type { SkillService } from '../../data/skills/service.ts';

/**
 * Narrowed to the methods in use, which also shows that the MCP servers and skills are only read
 * here.
 */
export interface ButlerParts {
  agents: Pick<AgentService, 'list'>;
  assistants: Pick<AssistantService, 'list' | 'create' | 'writeRules'>;
  mcp: Pick<McpServers, 'list'>;
  providers: Pick<ProviderManagement, 'list' | 'checkHealth'>;
  skills: Pick<SkillService, 'list'>;
  folders: Pick<Folders, 'log'>;
}

/** What these tools answer goes to a model, so it holds no secret; and none of them lets a command run unasked. */
export function createButlerTools(parts: ButlerParts): McpServer {
  const server = new McpServer({ name: 'orvel-rure', version: '1' });

  server.registerTool(
    'describe_setup',
    {
      description:
        'List the agents, model providers, assistants, skills and MCP servers with their state, and the log folder.',
      annotations: { readOnlyHint: true },
    },
    async () => toToolResult(await describeSetup(parts)),
  );

  // The signal goes along, so that cancelling the tool call can also end the request to the
  // provider.
  server.registerTool(
    'check_model',
    {
      description: 'Send one short request to a model of a saved provider, and tell whether it answered or why not.',
      inputSchema: { provider_id: z.string(), model: z.string().min(1) },
    },
    async ({ provider_id, model }, { signal }) =>
      toToolResult(await parts.providers.checkHealth(provider_id, model, signal)),
  );

  // Left-out fields stay absent from the draft and are not filled in here, except for the skills,
  // which become an empty list.
  server.registerTool(
    'create_assistant',
    {
      description: 'Create an assistant, which the user can then choose on the home page.',
      inputSchema: {
        name: z.string().trim().min(1),
        description: z.string().optional(),
        avatar: z.emoji().optional(),
        rules: z.string().describe('Its instructions, in Markdown'),
        agent_id: z.string().optional().describe('The built-in engine when left out'),
        enabled_skills: z.array(z.string()).optional(),
        recommended_prompts: z.array(z.string()).optional(),
      },
    },
    ({ rules, enabled_skills = [], ...draft }) => {
      // Fixes the new assistant to exactly the skills named. Without any it is fixed to none.
      const skills = { mode: 'fixed', value: enabled_skills } as const;
      const { id, name } = parts.assistants.create({ ...draft, enabled_skills, defaults: { skills } });
      // The rules are no part of the draft and are written separately, which needs the id and so
      // has to follow the creation.
      parts.assistants.writeRules(id, rules);
      return toToolResult({ id, name });
    },
  );
  return server;
}

/**
 * Works from lists of wanted fields, so a field added to a record later does not reach the model
 * until someone names it here. Providers are mapped by hand because the key must turn into a plain
 * yes or no and the address has to be shortened.
 */
async function describeSetup({ agents, assistants, mcp, providers, skills, folders }: ButlerParts) {
  return {
    agents: pickFrom(agents.list(), 'id', 'name', 'enabled', 'status', 'command', 'last_failure'),
    providers: providers.list().map(({ id, name, platform, enabled, base_url, api_key, models }) => ({
      id,
      name,
      platform,
      enabled,
      base_url: withoutCredentials(base_url),
      has_key: api_key !== '',
      models,
    })),
    assistants: pickFrom(assistants.list(), 'id', 'name', 'source', 'enabled', 'agent_id', 'enabled_skills'),
    skills: pickFrom(await skills.list(), 'name', 'description', 'location'),
    mcp_servers: pickFrom(mcp.list(), 'name', 'enabled', 'last_test_status'),
    log_folder: folders.log,
  };
}

/**
 * Origin and path are kept, while user name, password, query and fragment go:
 * `user:pw@host:8080/v1?key=1` after the scheme comes back as `host:8080/v1`.
 */
function withoutCredentials(address: string): string {
  const url = URL.parse(address);
  return url ? url.origin + url.pathname : address;
}

/**
 * Copies the named fields into new objects and leaves the items untouched: picking 'a' from `{ a:
 * 1, b: 2 }` gives `{ a: 1 }`. The names are checked against the item type, so a renamed field
 * fails to compile.
 */
function pickFrom<Item>(items: readonly Item[], ...fields: (keyof Item)[]): object[] {
  return items.map((item) => Object.fromEntries(fields.map((field) => [field, item[field]])));
}
