/*
 * Fills a data folder with conversations by way of the backend's own stores, and makes up the
 * messages to put in them. `seedConversations` opens the database, writes everything in one
 * transaction and closes it again. The row helpers only build values; nothing is stored until
 * their result is passed in as `rows`. Dates are counted back from the current time, while the
 * generated prose depends on nothing but its arguments.
 */
import type { Artifact } from '../../src/common/records/artifact.ts';
import { openDatabase } from '../../src/kestcore/base/database/open.ts';
import { createSecrets } from '../../src/kestcore/base/secrets/service.ts';
import { createArtifactStore } from '../../src/kestcore/data/artifacts/store.ts';
import { createConversationStore } from '../../src/kestcore/data/conversations/store.ts';
import { createMessageService, type MessageRow } from '../../src/kestcore/data/messages/service.ts';
import { createProjectService } from '../../src/kestcore/data/projects/service.ts';

/** What is left out is made up: the n-th row of a conversation has the id "row-n", counted from 0. */
export type SeedRow = Pick<MessageRow, 'type' | 'content'> & Partial<MessageRow>;

export interface SeedConversation {
  id: string;
  name?: string;
  /** "kestrix" unless given. */
  agentId?: string;
  rows?: Iterable<SeedRow>;
  artifacts?: Artifact[];
}

/**
 * Splitting at any run of white space also removes the line break and the indentation inside the
 * literal.
 */
const WORDS = `the agent reads a file and runs tests before it changes any module so that every build stays green while
  we review database index cache window request reply 请 检查 数据库 索引 并且 修改 配置 文件`.split(/\s+/);

/**
 * Writes conversations into a data folder on which no backend runs; start one on it afterwards.
 * The first one given is the newest. All share one temporary workspace, whose path is returned.
 */
export function seedConversations(dataDir: string, conversations: Iterable<SeedConversation>): string {
  const database = openDatabase(dataDir, false);
  const store = createConversationStore(database, createSecrets(dataDir));
  const messages = createMessageService(database);
  const artifacts = createArtifactStore(database);
  const { projectId, path } = createProjectService(database, dataDir).openTemporary();
  let time = Date.now();

  function seed({ id, name = id, agentId = 'kestrix', rows = [], artifacts: given = [] }: SeedConversation): void {
    // Each conversation is dated one minute before the one seeded previously, which keeps the
    // given order from newest to oldest.
    time -= 60_000;
    // Every agent other than "kestrix" gets the conversation type "acp".
    const type = agentId === 'kestrix' ? agentId : 'acp';
    const assistant = { id: `generated-${agentId}`, name: agentId, backend: agentId };
    const extra = {
      backend: agentId,
      agent_id: agentId,
      agent_name: agentId,
      workspace: path,
      is_temporary_workspace: true,
      custom_workspace: false,
      default_files: [],
      skills: [],
      mcp_servers: [],
      selected_mcp_server_ids: [],
      last_token_usage: { total_tokens: 1500 },
    };
    const times = { created_at: time, modified_at: time };
    store.save({
      record: { id, name, type, assistant, project_id: projectId, ...times, extra },
      isNameProtected: false,
    });
    store.saveLaunch(id, { agentId, rules: '', skills: [], mcpServerIds: [], sessionMcpServers: [], defaultFiles: [] });
    // Rows may come from a generator, which can be read only once, and their number is needed
    // before the first can be dated.
    const all = [...rows];
    for (const [index, row] of all.entries()) {
      // Rows lie one millisecond apart and end just before the conversation's own time: three rows
      // get `time - 3`, `time - 2` and `time - 1`.
      const created_at = time - all.length + index;
      // The row is spread last, so any field it brings replaces the made-up one, even the id or
      // the date.
      messages.insert({ id: `row-${index}`, msg_id: `msg-${index}`, conversation_id: id, created_at, ...row });
    }
    for (const artifact of given) artifacts.save(artifact);
  }

  try {
    database.transaction(() => {
      for (const conversation of conversations) seed(conversation);
    });
    return path;
  } finally {
    // Runs after a failure too, so the database is never left open for whoever starts on the
    // folder next.
    database.close();
  }
}

/**
 * A finished text on the left unless `fields` says otherwise; a `content` given there replaces the
 * text altogether.
 */
export function textRow(content: string, fields: Partial<MessageRow> = {}): SeedRow {
  return { type: 'text', position: 'left', status: 'finish', content: { content }, ...fields };
}

/** Turns of a question, a tool call and a longer reply in English and Chinese; the same at every run. */
export function* sampleRows(count: number): Generator<SeedRow> {
  for (let index = 0; index < count; index += 1) {
    // Three rows make a turn: index 7 belongs to turn 2 and is its tool call, as 7 % 3 is 1. A
    // count that is no multiple of three stops within a turn, so 4 rows end with question 1.
    const turn = Math.floor(index / 3);
    const backend_turn_id = `turn-${turn}`;
    if (index % 3 === 0) {
      yield textRow(`Question ${turn}: ${prose(index, 12)}?`, { position: 'right', backend_turn_id });
    } else if (index % 3 === 1) {
      const output = { type: 'content', content: { type: 'text', text: prose(index, 40) } };
      const update = {
        tool_call_id: `call-${turn}`,
        title: 'Read',
        kind: 'read',
        status: 'completed',
        content: [output],
      };
      yield { type: 'acp_tool_call', position: 'left', backend_turn_id, content: { update } };
    } else {
      yield textRow(`Answer ${turn}: ${prose(index, 40)}.\n\n- ${prose(turn, 10)}`, { backend_turn_id });
    }
  }
}

function prose(seed: number, wordCount: number): string {
  // The state must not be 0, since multiplying would keep it there; hence the 1 added to a seed
  // that may be 0.
  let state = seed + 1;
  return Array.from({ length: wordCount }, () => {
    // A Lehmer generator. The product stays far below 2^53, so plain numbers compute it exactly.
    // Seed 0 gives 48271 first, and 48271 % 36 picks the word at index 31.
    state = (state * 48_271) % 2_147_483_647;
    return WORDS[state % WORDS.length];
  }).join(' ');
}
