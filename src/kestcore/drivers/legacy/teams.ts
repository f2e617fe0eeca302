/*
 * Imports old teams with their mail and tasks into the current team store. addTeam ties the team
 * to conversations that already exist, so these have to be imported before it. addMail and addTask
 * take the team_id from their own row and do not check that such a team was stored.
 */
import { z } from 'zod';
import { createTeamStore } from '../../data/teams/store.ts';
import { flag, fromJson, record, text, textList, UnusableRowError } from './fields.ts';
import type { LegacyParts } from './parts.ts';

const teamSchema = z.object({
  id: z.string(),
  name: z.string(),
  workspace: text,
  agents: fromJson(z.array(record({ slot_id: text, conversation_id: text, role: text, agent_name: text, name: text }))),
  lead_agent_id: text,
  session_mode: text,
  created_at: z.number(),
  updated_at: z.number(),
});

const ofTeam = z.object({ id: z.string(), team_id: z.string(), created_at: z.number() });
const mailSchema = ofTeam.extend({
  from_agent_id: z.string(),
  to_agent_id: z.string(),
  type: z.string(),
  content: z.string(),
  summary: text,
  read: flag,
  files: textList,
});
const taskSchema = ofTeam.extend({
  subject: z.string(),
  description: text,
  status: z.string(),
  owner: text,
  blocked_by: textList,
});

export function createTeamImport({ auth, broadcast, conversations, database }: LegacyParts) {
  const store = createTeamStore(database);
  return {
    /** The conversations of a team that cannot be used stay in the history, as ordinary ones. */
    addTeam(row: unknown): void {
      const { agents, lead_agent_id, session_mode = null, workspace, ...team } = teamSchema.parse(row);
      // An agent without a slot id, or whose conversation is not found, is dropped; the rest of
      // the team is still imported.
      const members = agents.flatMap(({ slot_id, conversation_id = '', role, agent_name, name }) => {
        const conversation = conversations.find(conversation_id);
        return slot_id && conversation
          ? { slot_id, conversation, role, name: agent_name ?? name ?? conversation.name }
          : [];
      });
      // Only members with a conversation are searched. When the named leader was dropped, the
      // first one whose role starts with "lead", such as "leader", takes its place.
      const lead =
        members.find(({ slot_id }) => slot_id === lead_agent_id) ??
        members.find(({ role }) => role?.startsWith('lead'));
      // This comes before the first write, so no conversation has been marked with the team's id
      // yet.
      if (!lead) throw new UnusableRowError('its leader has no conversation');

      store.save({
        ...team,
        user_id: auth.getUser().id,
        workspace: workspace ?? lead.conversation.extra.workspace ?? '',
        session_mode,
        archived_at: null,
      });
      // The Set puts the leader first and drops its second appearance: with members a, L, b and
      // leader L, the slots are saved as L, a, b. This works because lead is the same object as in
      // members.
      for (const member of new Set([lead, ...members])) {
        const { slot_id, name, conversation } = member;
        store.saveSlot({
          slot_id,
          name,
          team_id: team.id,
          conversation_id: conversation.id,
          role: member === lead ? 'lead' : 'teammate',
        });
        conversations.patchExtra(conversation.id, { team_id: team.id });
      }
      broadcast('team.listChanged', { team_id: team.id });
    },

    /** It shows on the board, but wakes nobody. */
    addMail(row: unknown): void {
      const { team_id, type, summary = '', ...mail } = mailSchema.parse(row);
      // Only the field type is renamed, to msg_type, and a missing summary becomes an empty text.
      store.saveMail(team_id, { ...mail, msg_type: type, summary });
    },

    addTask(row: unknown): void {
      const { team_id, ...task } = taskSchema.parse(row);
      store.saveTask(team_id, task);
    },
  };
}
