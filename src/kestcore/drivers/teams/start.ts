/*
 * Sets up the teams of the backend without loading their engine, and hands back the routes and a
 * stop function. The store, the tool server and the session contributor exist at once; whatever
 * needs the engine goes through load, which imports it, waits until the backend listens and
 * resumes the runs that were cut off. A session that belongs to a slot is granted the tools, and
 * open later builds them for that slot.
 */
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import type { Lifetime } from '../../base/start.ts';
import { createToolServer } from '../../base/tool-server/service.ts';
import type { SidebarService } from '../../data/sidebar/service.ts';
import { createTeamStore } from '../../data/teams/store.ts';
import type { TeamParts } from './parts.ts';
import { teamRoutes } from './routes.ts';
import type { TeamHelpers, TeamService } from './service.ts';

/**
 * Must match the names registered in tools.ts. Teammates are given the same list, though the last
 * four are registered for a leader alone.
 */
const TOOL_NAMES = [
  'list_members',
  'send_message',
  'read_mail',
  'list_tasks',
  'create_task',
  'update_task',
  'list_assistants',
  'add_member',
  'rename_member',
  'request_shutdown',
];

type Services = Omit<TeamParts, 'store'> &
  Lifetime & { database: Database; sidebar: Pick<SidebarService, 'attachTeams'> };

/** The engine is loaded with the first team. */
export function startTeams(services: Services, { dropTasks }: Pick<TeamHelpers, 'dropTasks'>) {
  const store = createTeamStore(services.database);
  const parts = { ...services, store };
  let loading: Promise<TeamService> | undefined;
  let teams: TeamService | undefined;

  function load(): Promise<TeamService> {
    // Calls that overlap share this one promise, so there is a single engine and cut-off runs are
    // resumed once. tools is declared further down, but the callback runs later, when it has its
    // value.
    loading ??= Promise.all([import('./service.ts'), services.listening]).then(([{ startTeamService }]) => {
      teams = startTeamService({ ...parts, dropTasks, revokeTools: tools.revoke });
      teams.resumeCutOffRuns();
      return teams;
    });
    return loading;
  }

  const tools = createToolServer({
    id: 'team-tools',
    name: 'orvel-team',
    path: '/mcp/team',
    getPort: services.getPort,
    async open(slotId) {
      const [{ createTeamTools }, service] = await Promise.all([import('./tools.ts'), load()]);
      // Looked up after the wait, so a member that left in the meantime is refused.
      const self = store.findSlot(slotId);
      if (!self) throw new ApiError('UNAUTHORIZED', 'This member has left its team');
      return createTeamTools({ ...parts, teams: service, self });
    },
  });

  // The callback does not wait for the engine: until that has loaded, the instructions are
  // undefined.
  const stopContributing = services.sessions.addContributor(({ id, extra }) => {
    const slot = extra.team_id ? store.findSlotOf(id) : undefined;
    if (!slot) return undefined;
    return {
      ownTools: { server: tools.grant(slot.slot_id), names: TOOL_NAMES },
      instructions: teams?.describeRole(slot),
    };
  });

  const listArchived = () => store.list(services.auth.getUser().id, true);
  services.sidebar.attachTeams({
    listArchived: () =>
      listArchived().map(({ id, name, updated_at }) => ({ type: 'team', team_id: id, name, updated_at })),
    async removeAllArchived() {
      for (const { id } of listArchived()) await (await load()).remove(id);
    },
  });

  if (store.hasAny()) load().catch((error: unknown) => console.error('[teams] The engine did not start:', error));

  function stop(): void {
    stopContributing();
    teams?.stop();
  }
  return { routes: [...teamRoutes(load, store.hasAny), ...tools.routes], stop };
}
