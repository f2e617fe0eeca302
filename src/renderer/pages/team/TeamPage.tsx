/*
 * Picks what to show for the team in the route: not found, archived, the workspace, a failure or
 * loading. The order of the checks matters: a team already at hand is shown even if there is also
 * an error, unless that error says it is not found.
 */
import { Archive, Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Link, useParams } from 'react-router';
import type { Team } from '../../../common/records/team.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { useTeam } from '../../state/teams/team-cache.ts';
import { TeamWorkspaceView } from './layout/TeamWorkspaceView.tsx';
import { TeamTabsProvider, useTeamTabsValue } from './tabs/team-tabs.ts';

export function TeamPage() {
  const { t } = useTranslation();
  const { data: team, error, mutate } = useTeam(useParams().id);
  // Here null means that there is no such team, while undefined falls through to the error or
  // loading state at the end.
  if (team === null || hasErrorCode(error, 'NOT_FOUND')) return <EmptyState icon={Users} text={t('team.notFound')} />;
  if (team?.archived_at) {
    return (
      <EmptyState icon={Archive} text={t('team.sider.archiveSuccess')}>
        <Link to="/settings/archived">{t('settings.archived.navLabel')}</Link>
      </EmptyState>
    );
  }
  // The key mounts the view anew for another team, so no state of the former team's tabs carries
  // over.
  if (team) return <TeamView key={team.id} team={team} />;
  return error ? <FailedState error={error} onRetry={mutate} /> : <LoadingState />;
}

function TeamView({ team }: { team: Team }) {
  return (
    <TeamTabsProvider value={useTeamTabsValue(team)}>
      <TeamWorkspaceView team={team} />
    </TeamTabsProvider>
  );
}
