/*
 * Registers the tools that bring skills and MCP servers into the application on a server made
 * elsewhere. A handler first checks its input, then asks the user through `requireConsent` where
 * code would be brought in or started, and only then calls the service that makes the change.
 * Adding and testing a server end in the same `test` helper, so both answer alike. A handler that
 * throws changes nothing further, and the MCP library passes the message on to the model as a
 * failed tool call.
 */
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { type McpServerRef, type McpTransport, toMcpNameKey } from '../../../common/records/mcp.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import type { AssistantService } from '../../data/assistants/service.ts';
import { serverDraftSchema } from '../../data/mcp/schemas.ts';
import type { McpServers } from '../../data/mcp/service.ts';
import type { SkillService } from '../../data/skills/service.ts';
import type { Question, SessionService } from '../../running/sessions/service.ts';

/**
 * Names only the methods in use, so a caller can pass the full services or something much smaller.
 */
export interface ExtensionParts {
  assistants: Pick<AssistantService, 'get' | 'update'>;
  mcp: Pick<McpServers, 'list' | 'create' | 'test'>;
  sessions: Pick<SessionService, 'askUser'>;
  skills: Pick<SkillService, 'list' | 'importFrom'>;
}

const texts = z.record(z.string(), z.string());

/**
 * Both `command` and `url` are optional here, because the input is one flat object.
 * `add_mcp_server` decides which kind it is and has the draft schema check the result.
 */
const serverInput = {
  name: z.string().trim().min(1),
  description: z.string().optional(),
  command: z.string().optional().describe('The program alone, for a server that runs on this machine'),
  args: z.array(z.string()).optional(),
  env: texts.optional(),
  url: z.string().optional().describe('For a remote server'),
  type: z.enum(['http', 'sse']).optional().describe('Of a remote server; http when left out'),
  headers: texts.optional(),
};

/** Skills and MCP servers bring code with them, so the user is asked whatever the conversation's permission mode. */
export function addExtensionTools(server: McpServer, parts: ExtensionParts, conversationId: string): void {
  const { assistants, mcp, skills } = parts;

  // Returns only after a yes and throws otherwise, so it must be awaited before the first change.
  // The question belongs to the conversation for which the tools were registered.
  async function requireConsent(question: Question, signal: AbortSignal): Promise<void> {
    if (await parts.sessions.askUser(conversationId, question, signal)) return;
    throw new Error('The user did not allow it. Nothing was changed.');
  }

  // Both names go through `toMcpNameKey`, so a different spelling can still mean the same server:
  // "Words" finds "words".
  const findServer = (name: string) => mcp.list().find((other) => toMcpNameKey(other.name) === toMcpNameKey(name));

  // Cuts the tools down to their names to keep the answer short. After a failure there may be no
  // tools, and the field is then left out of the JSON.
  async function test(ref: McpServerRef, signal: AbortSignal) {
    const { tools, ...result } = await mcp.test(ref, signal);
    return toToolResult({ server: ref.name, ...result, tools: tools?.map(({ name }) => name) });
  }

  server.registerTool(
    'import_skill',
    {
      description: 'Import a skill folder, a folder of skills or a zip archive. Replaces skills of the same name.',
      inputSchema: { path: z.string().describe('Absolute') },
    },
    async ({ path }, { signal }) => {
      await requireConsent({ tool: 'import_skill', title: `Import skills from ${path}`, input: { path } }, signal);
      return toToolResult(await skills.importFrom(path));
    },
  );

  // Asks nothing by itself, unlike the others here: it is one of the `ASKING` names in
  // `service.ts`, and the skill it attaches is already installed.
  server.registerTool(
    'attach_skill',
    {
      description: 'Give an assistant an installed skill, in every conversation that starts from now on.',
      inputSchema: { assistant_id: z.string(), skill_name: z.string() },
    },
    async ({ assistant_id, skill_name }) => {
      // Checked first, so that a misspelt name ends in an error and is not saved with the
      // assistant.
      if (!(await skills.list()).some(({ name }) => name === skill_name)) throw new Error('There is no such skill');
      // The update is given the whole list, so it starts from the skills already held. The set
      // keeps a repeated call harmless: a, b and again b stays a, b.
      const held = assistants.get(assistant_id).capabilities.default_skill_ids;
      const { name, enabled_skills } = assistants.update(assistant_id, {
        enabled_skills: [...new Set([...held, skill_name])],
      });
      return toToolResult({ name, enabled_skills });
    },
  );

  server.registerTool(
    'add_mcp_server',
    {
      description: 'Save an MCP server, given by a command or by an address, and test it. Replaces one of that name.',
      inputSchema: serverInput,
    },
    async ({ name, description, ...fields }, { signal }) => {
      // A command decides for 'stdio', even if a `type` or `url` came along. With an address alone
      // the type is the given one, or 'http' when left out.
      const given = { ...fields, type: fields.command === undefined ? (fields.type ?? 'http') : 'stdio' };
      // Throws on a wrong draft before the user is asked, so no one has to agree to something that
      // could not be saved.
      const draft = serverDraftSchema.parse({ name, description, transport: given });
      // Looked up before asking, because the user should see that an existing server would be
      // overwritten. It changes the title and the tool name of the question, nothing else.
      const isKnown = findServer(name) !== undefined;
      const title = `${isKnown ? 'Replace' : 'Add'} and start the MCP server "${name}"`;
      // Built from the parsed draft, which is also what gets saved, and not from the raw input of
      // the model.
      const input = { name, command: describeLaunch(draft.transport) };
      await requireConsent({ tool: isKnown ? 'replace_mcp_server' : 'add_mcp_server', title, input }, signal);
      // Writes the server in the usual `mcpServers` form, as if the user had pasted it. An
      // undefined description drops out of the JSON.
      const original_json = JSON.stringify({ mcpServers: { [name]: { description, ...draft.transport } } }, null, 2);
      // The server is saved first and tested afterwards, so one that fails its test remains and
      // can be tried again with `test_mcp_server`.
      return test(mcp.create({ ...draft, original_json }, { mayReplace: true }), signal);
    },
  );

  server.registerTool(
    'test_mcp_server',
    {
      description: 'Start or call a saved MCP server, and list its tools or tell why that failed.',
      inputSchema: { name: z.string() },
    },
    async ({ name }, { signal }) => {
      const found = findServer(name);
      if (!found) throw new Error('There is no such MCP server');
      const { transport } = found;
      // Only a server of type 'stdio' starts a program on this machine, so only that needs a yes.
      // A remote one is called without a question.
      if (transport.type === 'stdio') {
        const input = { name: found.name, command: describeLaunch(transport) };
        await requireConsent({ tool: 'test_mcp_server', title: `Start the MCP server "${found.name}"`, input }, signal);
      }
      return test(found, signal);
    },
  );
}

/** All that decides what will run or be called, as one text: of a request, a card shows only the "command" openly. */
function describeLaunch(transport: McpTransport): string {
  // Leaves plain words as they are and writes others as JSON strings, so spaces do not blur where
  // an argument ends: `two words` becomes `"two words"`. A line break turns into `\n` and cannot
  // begin a line of its own, and an empty word shows as `""`, since the pattern wants at least one
  // character.
  const quote = (word: string) => (/^[\w@%+=:,./•-]+$/.test(word) ? word : JSON.stringify(word));
  if (transport.type !== 'stdio') {
    // Headers follow the address, one on each line.
    const headers = Object.entries(transport.headers ?? {}).map(([name, value]) => `${quote(name)}: ${quote(value)}`);
    return [transport.url, ...headers].join('\n');
  }
  // The variables come before the program as in a shell, for example `WORD="two words" node
  // server.js`, because they too can change what runs.
  const variables = Object.entries(transport.env).map(([name, value]) => `${quote(name)}=${quote(value)}`);
  return [...variables, ...[transport.command, ...transport.args].map(quote)].join(' ');
}
