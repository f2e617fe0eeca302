/*
 * Builds the MCP server through which one member's agent reads mail, writes to others and keeps
 * the tasks; a leader can also change who is in the team. Each handler works for the slot in
 * caller.self, turns names into slot ids with findMember and throws an ApiError to refuse. Tasks
 * and letters are handed to teams.commit, while changes of membership go to the team service's own
 * methods. Task changes first pass planTaskChange, which also yields the letters to send.
 */
import { randomBytes } from 'node:crypto';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { TEAM_EVERYONE_ID, TEAM_USER_ID, type TeamTask } from '../../../common/records/team.ts';
import { toToolResult } from '../../../common/tool-result.ts';
import { ApiError } from '../../base/errors.ts';
import type { StoredSlot } from '../../data/teams/store.ts';
import type { Letter } from './ledger.ts';
import type { TeamParts } from './parts.ts';
import type { TeamService } from './service.ts';
import { planTaskChange } from './tasks.ts';

/** Each member is a process, and the leader adds them without asking. */
const MOST_MEMBERS_BY_LEADER = 16;
const RECENT_MAIL_COUNT = 10;
const READ_ONLY = { readOnlyHint: true };

const member = z.string().describe('A slot id, or a name that only one member has');
/**
 * Trimming comes before the length check, so text of nothing but spaces is refused.
 */
const text = z.string().trim().min(1).max(100_000);
const line = z.string().trim().min(1).max(200);
const taskFields = {
  description: text.optional(),
  owner: member.optional(),
  blocked_by: z.array(z.string()).optional().describe('The ids of the tasks that must be completed first'),
};

interface Caller extends Pick<TeamParts, 'assistants' | 'store'> {
  teams: TeamService;
  /** Known from the token, so no input can speak for another member or reach another team. */
  self: StoredSlot;
}

export function createTeamTools(caller: Caller): McpServer {
  const server = new McpServer({ name: 'orvel-team', version: '1' });
  addMailTools(server, caller);
  addTaskTools(server, caller);
  // A teammate's server does not have these tools at all, so their handlers need not check who
  // calls.
  if (caller.self.role === 'lead') addLeaderTools(server, caller);
  return server;
}

function addMailTools(server: McpServer, caller: Caller): void {
  const { teams, store, self } = caller;
  server.registerTool(
    'list_members',
    { description: 'List the members of your team, and what they are doing.', annotations: READ_ONLY },
    () =>
      toToolResult(
        teams.get(self.team_id).assistants.map(({ slot_id, assistant_name, role, status, model }) => ({
          slot_id,
          name: assistant_name,
          role,
          status,
          model,
        })),
      ),
  );

  server.registerTool(
    'send_message',
    {
      description: 'Write to one member, or to all with "*". It begins their next turn; an answer begins yours.',
      inputSchema: { to: member, content: text, summary: line.optional().describe('A few words for the board') },
    },
    ({ to, content, summary = '' }) => {
      // "*" stays as it is and stands for everyone; anything else must name one member. Comparing
      // slot ids afterwards catches a member that writes to itself by name.
      const to_agent_id = to === TEAM_EVERYONE_ID ? to : findMember(caller, to).slot_id;
      if (to_agent_id === self.slot_id) throw new ApiError('BAD_REQUEST', 'You cannot write to yourself');
      const letters = [{ from_agent_id: self.slot_id, to_agent_id, content, summary }];
      teams.commit(self.team_id, { letters });
      return toToolResult({ sent: true, warning: warnOfStopped(caller, letters) });
    },
  );

  server.registerTool(
    'read_mail',
    { description: 'Read again the last messages that you have been given.', annotations: READ_ONLY },
    () => {
      // Unread mail is left out. Of what remains, the last ten entries are returned: with 25,
      // those from the 16th on.
      const given = store
        .listMail(self.team_id, 500)
        .filter(({ to_agent_id, read }) => read && [self.slot_id, TEAM_EVERYONE_ID].includes(to_agent_id));
      return toToolResult(
        given.slice(-RECENT_MAIL_COUNT).map(({ from_agent_id, content, files }) => ({ from_agent_id, content, files })),
      );
    },
  );
}

function addTaskTools(server: McpServer, caller: Caller): void {
  const { teams, store, self } = caller;
  // An empty owner means nobody, and the user is not a slot, so neither can be looked up as a
  // member.
  const toOwner = (owner: string) =>
    owner === '' || owner === TEAM_USER_ID ? owner : findMember(caller, owner).slot_id;

  // Both tools that change tasks end here. Planning throws before the commit, so a refused change
  // leaves nothing behind; the task and the letters it causes go into the same commit.
  function save(task: TeamTask) {
    const letters = planTaskChange(store.listTasks(self.team_id), task, self.slot_id);
    teams.commit(self.team_id, { tasks: [task], letters });
    return toToolResult({ ...task, warning: warnOfStopped(caller, letters) });
  }

  server.registerTool('list_tasks', { description: "List the team's tasks.", annotations: READ_ONLY }, () => {
    const tasks = store.listTasks(self.team_id).filter(({ status }) => status !== 'deleted');
    // Whoever leads looks often, pays for each word, and gets the results by mail. For others they may stand only here.
    const brief = ({ id, subject, status }: TeamTask) => ({ id, subject, status });
    // Only completed tasks are shortened, and only for the leader: open ones keep their
    // description, owner and blockers.
    const isBrief = ({ status }: TeamTask) => self.role === 'lead' && status === 'completed';
    return toToolResult(tasks.map((task) => (isBrief(task) ? brief(task) : task)));
  });

  server.registerTool(
    'create_task',
    {
      description: 'Add a task. Its owner is told as soon as nothing blocks it, so no message is needed.',
      inputSchema: { subject: line, ...taskFields },
    },
    ({ owner = '', blocked_by = [], ...fields }) => {
      // Short, because models have to repeat it.
      const id = randomBytes(6).toString('hex');
      // The id and the time are set here and cannot be given as input. Six random bytes make an id
      // of 12 hex digits.
      const created_at = teams.stamp(self.team_id);
      return save({ id, ...fields, status: 'pending', owner: toOwner(owner), blocked_by, created_at });
    },
  );

  server.registerTool(
    'update_task',
    {
      description: 'Change a task. One that is blocked can be neither begun nor completed.',
      inputSchema: {
        id: z.string(),
        status: z.enum(['pending', 'in_progress', 'completed', 'deleted']).optional(),
        subject: line.optional(),
        ...taskFields,
      },
    },
    ({ id, owner, ...given }) => {
      // The search is bound to the caller's team, so the id of another team's task gives
      // NOT_FOUND.
      const task = store.findTask(self.team_id, id);
      if (!task) throw new ApiError('NOT_FOUND', `There is no task ${id}`);
      // A field that was left out keeps its stored value, but an empty blocked_by is a value and
      // removes the blockers.
      const {
        status = task.status,
        subject = task.subject,
        description = task.description,
        blocked_by = task.blocked_by,
      } = given;
      // The stored owner is passed on without toOwner. Looking it up again would refuse any edit
      // of a task whose owner has since left the team. An empty string, in contrast, takes the
      // owner away.
      return save({
        ...task,
        status,
        subject,
        description,
        blocked_by,
        owner: owner === undefined ? task.owner : toOwner(owner),
      });
    },
  );
}

function addLeaderTools(server: McpServer, caller: Caller): void {
  const { teams, store, self } = caller;
  // Read anew at each call, so an assistant that was disabled after it was listed can no longer be
  // added.
  const listUsable = () =>
    caller.assistants.list().filter(({ enabled, team_selectable }) => enabled && team_selectable);

  server.registerTool(
    'list_assistants',
    { description: 'List the assistants that can join the team.', annotations: READ_ONLY },
    () => toToolResult(listUsable().map(({ id, name, description }) => ({ assistant_id: id, name, description }))),
  );

  server.registerTool(
    'add_member',
    {
      description: 'Add a member. The same assistant may join several times, under different names.',
      inputSchema: { assistant_id: z.string(), name: line },
    },
    async ({ assistant_id, name }) => {
      if (!listUsable().some(({ id }) => id === assistant_id)) {
        throw new ApiError('TEAM_ASSISTANT_NOT_FOUND', `No assistant "${assistant_id}" can join; see list_assistants`);
      }
      // The count is of all slots, the leader's included: with 15 there is room for one more, with
      // 16 the call is refused.
      if (store.listSlots(self.team_id).length >= MOST_MEMBERS_BY_LEADER) {
        throw new ApiError('CONFLICT', 'The team is full. Only the user can add more members.');
      }
      // The role is fixed, so a leader cannot add a second leader.
      const { slot_id } = await teams.addMember(self.team_id, { assistant_id, name, role: 'teammate' });
      return toToolResult({ slot_id, name });
    },
  );

  server.registerTool(
    'rename_member',
    { description: 'Rename a member.', inputSchema: { member, name: line } },
    (input) => {
      teams.renameMember(self.team_id, findMember(caller, input.member).slot_id, input.name);
      return toToolResult({ renamed: true });
    },
  );

  server.registerTool(
    'request_shutdown',
    {
      description: 'Ask a member to wind its work up and stop. It stays in the team, and a message wakes it again.',
      inputSchema: { member, reason: text.optional() },
    },
    (input) => {
      const { slot_id: to_agent_id, role } = findMember(caller, input.member);
      // This also stops a leader from sending the request to itself.
      if (role === 'lead') throw new ApiError('BAD_REQUEST', 'The leader cannot be asked to stop');
      const content = ['Please wind your work up and stop.', input.reason].filter(Boolean).join('\n\n');
      // The type sets this apart from an ordinary message: describeMail puts any type but
      // "message" into a team_notice.
      const letter = { from_agent_id: self.slot_id, to_agent_id, msg_type: 'shutdown_request', content };
      teams.commit(self.team_id, { letters: [letter] });
      return toToolResult({ sent: true });
    },
  );
}

/** Their mail is kept, but the sender would wait for an answer in vain. */
function warnOfStopped({ teams, store, self }: Caller, letters: readonly Letter[]): string | undefined {
  // A letter to everyone makes each slot a receiver. Slots that are paused are named, unless they
  // have a blocked_reason; without any such slot there is no warning. The letters are already
  // committed by then, so this informs the sender and holds nothing back.
  const isReceiver = (id: string) => letters.some(({ to_agent_id }) => [id, TEAM_EVERYONE_ID].includes(to_agent_id));
  const names = teams
    .getRunState(self.team_id)
    .slot_rezu?.filter(
      ({ slot_id, blocked_reason, state }) => !blocked_reason && state === 'paused' && isReceiver(slot_id),
    )
    .map(({ slot_id }) => store.findSlot(slot_id)?.name);
  if (!names?.length) return undefined;
  return `Stopped: ${names.join(', ')}. They get this only at the user's word.`;
}

function findMember({ store, self }: Caller, reference: string): StoredSlot {
  // Two matches are enough to know that a reference is ambiguous. Slot ids must match exactly,
  // names regardless of case and of spaces around the reference: with members "Tester" and
  // "tester", " TESTER " is refused, and a slot id is needed.
  const [found, another] = store
    .listSlots(self.team_id)
    .filter(({ slot_id, name }) => slot_id === reference || name.toLowerCase() === reference.trim().toLowerCase());
  if (!found) throw new ApiError('NOT_FOUND', `There is no member "${reference}"; see list_members`);
  if (another) throw new ApiError('BAD_REQUEST', `Several members are called "${reference}"; use a slot id`);
  return found;
}
