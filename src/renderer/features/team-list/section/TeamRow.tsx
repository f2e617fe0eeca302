import { Archive, Pencil, Pin, PinOff, Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { Team } from '../../../../common/records/team.ts';
import { SiderItem } from '../../../base/widgets/SiderItem.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { PendingBadge } from './PendingBadge.tsx';
import styles from './section.module.css';
import { useIsTeamRunning } from './use-team-running.ts';

interface TeamRowProps {
  team: Team;
  isSelected: boolean;
  isPinned: boolean;
  tabIndex: number;
  onOpen(): void;
  actions: Record<string, () => unknown>;
}

export function TeamRow({ team, isSelected, isPinned, tabIndex, onOpen, actions }: TeamRowProps) {
  const { t } = useTranslation();
  const isRunning = useIsTeamRunning(team.id);
  return (
    <div className={styles.row} data-testid="team-row" data-running={isRunning}>
      <SiderItem
        icon={isRunning ? <Spinner /> : <Users aria-hidden />}
        name={team.name}
        selected={isSelected}
        pinned={isPinned && !isRunning}
        tabIndex={tabIndex}
        menuItems={[
          {
            key: 'pin',
            label: t(isPinned ? 'team.sider.unpin' : 'team.sider.pin'),
            icon: isPinned ? <PinOff /> : <Pin />,
          },
          { key: 'rename', label: t('team.sider.rename'), icon: <Pencil /> },
          { key: 'archive', label: t('team.sider.archive'), icon: <Archive /> },
        ]}
        onMenuAction={(key) => actions[key]?.()}
        onClick={onOpen}
      />
      <PendingBadge teams={[team]} />
    </div>
  );
}
