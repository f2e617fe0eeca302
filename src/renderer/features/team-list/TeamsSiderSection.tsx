import { ChevronRight, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Team } from '../../../common/records/team.ts';
import { blurActiveElement } from '../../base/keyboard/focus.ts';
import { toast } from '../../base/kit/index.ts';
import { teamPath } from '../../base/navigation/navigation.ts';
import { readStored, readStoredTexts, setStoredText, writeStored } from '../../base/platform/local-storage.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { PendingBadge } from './section/PendingBadge.tsx';
import styles from './section/section.module.css';
import { useTeams } from './section/use-teams.ts';

const CreateTeamModal = lazyView(() => import('./create/CreateTeamModal.tsx'), 'CreateTeamModal');
const RenameTeamDialog = lazyView(() => import('./section/RenameTeamDialog.tsx'), 'RenameTeamDialog');
const TeamRow = lazyView(() => import('./section/TeamRow.tsx'), 'TeamRow');

const EXPANDED_KEY = 'team-section-expanded';
const PINNED_KEY = 'team-pinned-ids';

interface TeamsSiderSectionProps {
  onSessionClick(): void;
  /** Gets the section as rows, for a list that draws only those in view. */
  children(rows: { key: string; draw(tabIndex: number): ReactNode }[]): ReactNode;
}

export function TeamsSiderSection({ onSessionClick, children }: TeamsSiderSectionProps) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const { teams, mutate } = useTeams();
  const [isExpanded, setExpanded] = useState(() => readStored(EXPANDED_KEY) === 'true');
  const [pinnedIds, setPinnedIds] = useState(() => readStoredTexts(PINNED_KEY));
  const [isCreating, setCreating] = useState(false);
  const [renaming, setRenaming] = useState<Team>();
  const isPinned = ({ id }: Team) => pinnedIds.includes(id);

  function expand(next: boolean): void {
    setExpanded(next);
    writeStored(EXPANDED_KEY, String(next));
  }

  function togglePin(team: Team): void {
    setPinnedIds(setStoredText(PINNED_KEY, team.id, !isPinned(team)));
  }

  function open({ id }: Team): void {
    blurActiveElement();
    void navigate(teamPath(id));
    onSessionClick();
  }

  function openNew({ id }: Team): void {
    expand(true);
    void navigate(teamPath(id));
    onSessionClick();
  }

  async function archive({ id }: Team): Promise<void> {
    try {
      await ipcBridge.sidebar.archive.invoke({ item_type: 'team', item_id: id });
    } catch (error) {
      console.error('Failed to archive team:', error);
      return toast.error(t('team.sider.archiveFailed'));
    }
    await mutate();
    toast.success(t('team.sider.archiveSuccess'));
    if (location.hash.includes(teamPath(id))) void navigate('/');
  }

  const drawHeader = (tabIndex: number) => (
    <div className={styles.header}>
      <button
        type="button"
        className={styles.label}
        tabIndex={tabIndex}
        aria-expanded={isExpanded}
        onClick={() => expand(!isExpanded)}
      >
        {t('team.sider.title')}
        <ChevronRight size={12} aria-hidden />
        {!isExpanded && <PendingBadge teams={teams} />}
      </button>
      <IconButton
        size="small"
        icon={Plus}
        label={t('team.sider.createTeam')}
        tabIndex={tabIndex}
        onClick={() => setCreating(true)}
      />
    </div>
  );

  const toRow = (team: Team) => ({
    key: `team-${team.id}`,
    draw: (tabIndex: number) => (
      <LazyBoundary isSmall fallback={<div className={styles.row} />}>
        <TeamRow
          team={team}
          isSelected={pathname === teamPath(team.id)}
          isPinned={isPinned(team)}
          tabIndex={tabIndex}
          onOpen={() => open(team)}
          actions={{ pin: () => togglePin(team), rename: () => setRenaming(team), archive: () => archive(team) }}
        />
      </LazyBoundary>
    ),
  });
  const shown = isExpanded ? teams.toSorted((a, b) => Number(isPinned(b)) - Number(isPinned(a))) : [];

  return (
    <>
      {children([{ key: 'section-teams', draw: drawHeader }, ...shown.map(toRow)])}
      <LazyBoundary
        onClose={() => {
          setCreating(false);
          setRenaming(undefined);
        }}
      >
        {isCreating && <CreateTeamModal onCreated={openNew} onClosed={() => setCreating(false)} />}
        {renaming && <RenameTeamDialog team={renaming} onClosed={() => setRenaming(undefined)} />}
      </LazyBoundary>
    </>
  );
}
