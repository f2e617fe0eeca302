/*
 * Creates teams through the backend's API and drives them by their members' names. `callTool` and
 * `mailTo` write steps of scripts, `createTeam` makes the team, and `driveTeam` wraps one team in
 * calls that send messages, wait for its run to end and read what was said.
 */
import { type ApiTeam, fromApiTeam } from '../../src/common/api/team-mappers.ts';
import type { ChatMessage, MessagePage } from '../../src/common/records/message.ts';
import type { Team, TeamMailboxMessage, TeamRunState, TeamSlot } from '../../src/common/records/team.ts';
import type { BackendClient } from './backend-client.ts';
import { waitFor } from './wait-for.ts';

type Caller = Pick<BackendClient, 'call'>;

/** A step of a script for the scripted agent. The input may hold scripts itself. */
export function callTool(tool: string, input: object = {}): string {
  // A bare semicolon could be taken for the end of a step, so it is written as a JSON escape and
  // parsing brings it back. In a nested script the backslash is itself escaped, so each level of
  // parsing undoes just one layer.
  return `call ${tool} ${JSON.stringify(input).replaceAll(';', '\\u003b')}`;
}

export const mailTo = (to: string, content: string) => callTool('send_message', { to, content });

/** The first name is the leader's. */
export async function createTeam({ call }: Caller, assistantIds: Record<string, string>, name = 'Crew'): Promise<Team> {
  // Entries keep the order of insertion, except that names which are whole numbers come first, and
  // that would change the leader.
  const agents = Object.entries(assistantIds).map(([member, assistant_id], index) => ({
    name: member,
    assistant_id,
    role: index === 0 ? 'lead' : 'teammate',
    model: 'default',
  }));
  return fromApiTeam(await call<ApiTeam>('POST', '/api/teams', { name, agents }));
}

/** A team as its calls show it. Members go by their names. */
export function driveTeam({ call }: Caller, team: Team) {
  const path = `/api/teams/${team.id}`;
  const getRunState = () => call<TeamRunState>('GET', `${path}/run-state`);

  function slot(name: string): TeamSlot {
    // Searches the team as it was passed in; members added afterwards are not found.
    const found = team.assistants.find(({ assistant_name }) => assistant_name === name);
    if (!found) throw new Error(`The team has no member ${name}`);
    return found;
  }
  const pathOf = (name: string) => `${path}/agents/${slot(name).slot_id}`;
  const send = (name: string, content: string) => call('POST', `${pathOf(name)}/messages`, { content });
  const waitUntilDone = () => waitFor('the run to end', async () => !(await getRunState()).active_run, 90_000);

  async function listRows(name: string) {
    const { conversation_id } = slot(name);
    const rows: ChatMessage[] = [];
    // Starts with the newest page and follows the cursor back. Each older page goes in front of
    // the rows already read, so the pages end up oldest first.
    for (let query = '', hasMore = true; hasMore; ) {
      const page = await call<MessagePage>('GET', `/api/conversations/${conversation_id}/messages?limit=200${query}`);
      rows.unshift(...page.items);
      [query, hasMore] = [`&before=${page.oldest_cursor}`, page.has_more_before];
    }
    return rows.filter((row) => row.type === 'text');
  }

  async function listReplies(name: string): Promise<string[]> {
    const rows = await listRows(name);
    // Keeps what stands on the left and did not come from a teammate; the empty array makes
    // `flatMap` drop the rest.
    return rows.flatMap(({ position, content }) =>
      position === 'left' && !content.teammateMessage ? content.content : [],
    );
  }

  return {
    path,
    slot,
    pathOf,
    send,
    getRunState,
    waitUntilDone,
    listRows,
    listReplies,
    get: async () => fromApiTeam(await call<ApiTeam>('GET', path)),
    listMail: () => call<TeamMailboxMessage[]>('GET', `${path}/mailbox?limit=1000`),
    getWork: async (name: string) =>
      (await getRunState()).slot_rezu?.find(({ slot_id }) => slot_id === slot(name).slot_id),

    /** Sends, waits for the end of the run, and gives the member's last reply. */
    async ask(name: string, content: string): Promise<string> {
      await send(name, content);
      await waitUntilDone();
      // An empty string means that the member has no reply at all. If this run brought none, an
      // earlier reply is returned.
      return (await listReplies(name)).at(-1) ?? '';
    },
  };
}
