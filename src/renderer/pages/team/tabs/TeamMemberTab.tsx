/*
 * Draws one member's tab: it opens the member, can be dragged to another place, and turns into a
 * text field while the member is renamed. Who is active and which colour a member has come from
 * the tabs context, while switching, renaming and removing are left to the callbacks. The leader's
 * tab can be renamed, but neither moved nor removed.
 */
import { useSortable } from '@dnd-kit/sortable';
import { GripVertical, Pencil, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TeamSlot, TeamSlotStatus } from '../../../../common/records/team.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { toMemberStyle } from '../../../state/teams/conversation-color.ts';
import { FailureMark, TeamAgentIdentity, TeamMemberStatusDot } from '../member/TeamAgentIdentity.tsx';
import { isLeader } from '../model/members.ts';
import styles from './tabs.module.css';
import { useTeamTabs } from './team-tabs.ts';

interface TeamMemberTabProps {
  member: TeamSlot;
  status: TeamSlotStatus;
  /**
   * Greys the identity and puts a failure mark where the status dot would be.
   */
  warmupFailed: boolean;
  onSwitch(): void;
  /** It can be neither renamed nor removed for now. */
  isLocked: boolean;
  /**
   * Called with a trimmed name that is neither empty nor the present one. A rejection is shown as
   * a toast.
   */
  onRename(name: string): Promise<void>;
  onRemove(): void;
}

export function TeamMemberTab({
  member,
  status,
  warmupFailed,
  isLocked,
  onSwitch,
  onRename,
  onRemove,
}: TeamMemberTabProps) {
  const { t } = useTranslation();
  const { activeSlotId, colorOf } = useTeamTabs();
  const [isRenaming, setRenaming] = useState(false);
  const { slot_id: id, assistant_name: name, pending_confirmations: count } = member;
  const isTeammate = !isLeader(member);
  const isActive = id === activeSlotId;
  // The leader is switched off as a drop target too, so no teammate can be dropped on that place.
  const { transform, transition, node, ...sortable } = useSortable({
    id,
    disabled: { draggable: !isTeammate, droppable: !isTeammate },
  });
  const pendingText = t('team.pendingRequests', { count });

  // `nearest` scrolls no further than needed, and not at all when the tab is in full view. The
  // effect runs when the tab becomes active, not at each redraw.
  useEffect(() => {
    if (isActive) node.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isActive, node]);

  // The field closes before the backend answers. For a member "Ann", both "  Ann " and "   " end
  // the renaming without a call.
  function endRename(text = ''): void {
    setRenaming(false);
    if (text.trim() && text.trim() !== name) onRename(text.trim()).catch(toastFailure());
  }

  // Only `x` of the movement is used, so a dragged tab stays in its row. The handle carries all
  // drag listeners, the keyboard's included. The name button passes on nothing but a mouse press:
  // touch and pen drag by the handle, and keys pressed on the name still open the tab. A double
  // click on a locked tab sets `isRenaming` to false, and `inert` shuts the action buttons off in
  // the same state.
  return (
    <div
      ref={sortable.setNodeRef}
      className={styles.tab}
      data-testid="team-tab"
      data-active={isActive}
      data-drag={sortable.isDragging ? 'self' : sortable.active ? 'other' : undefined}
      style={{ ...toMemberStyle(colorOf(id)), translate: transform ? `${transform.x}px` : undefined, transition }}
    >
      {isRenaming ? (
        <NameField name={name} onEnd={endRename} />
      ) : (
        <>
          {isTeammate && (
            <button
              type="button"
              ref={sortable.setActivatorNodeRef}
              {...sortable.attributes}
              {...sortable.listeners}
              className={styles.handle}
              aria-label={t('team.reorderMember')}
            >
              <GripVertical size={12} aria-hidden />
            </button>
          )}
          <button
            type="button"
            className={styles.open}
            aria-current={isActive}
            onClick={onSwitch}
            onDoubleClick={() => setRenaming(!isLocked)}
            onPointerDown={(event) => event.pointerType === 'mouse' && sortable.listeners?.onPointerDown?.(event)}
          >
            {count > 0 && (
              <span className={styles.pending} role="img" title={pendingText} aria-label={pendingText}>
                ‼️
              </span>
            )}
            <TeamAgentIdentity
              member={member}
              isGrey={warmupFailed}
              overlay={warmupFailed ? <FailureMark /> : <TeamMemberStatusDot status={status} />}
            />
          </button>
          <span className={styles.actions} inert={isLocked}>
            <IconButton size="small" icon={Pencil} label={t('team.sider.rename')} onClick={() => setRenaming(true)} />
            {isTeammate && (
              <IconButton size="small" icon={X} label={t('team.removeAgent.confirmTitle')} onClick={onRemove} />
            )}
          </span>
        </>
      )}
    </div>
  );
}

/**
 * The input keeps its own text, which is read once, when it loses focus. Enter and Escape just
 * take the focus away, so `onEnd` has a single caller.
 */
function NameField({ name, onEnd }: { name: string; onEnd(text?: string): void }) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => input.current?.select(), []);

  function onKeyDown({ key, currentTarget }: KeyboardEvent<HTMLInputElement>): void {
    if (key !== 'Enter' && key !== 'Escape') return;
    // This must come before `blur`, whose handler reads the value. `endRename` then finds the name
    // unchanged and saves nothing.
    if (key === 'Escape') currentTarget.value = name;
    currentTarget.blur();
  }

  return (
    <input
      ref={input}
      dir="auto"
      className={styles.field}
      defaultValue={name}
      maxLength={120}
      aria-label={t('team.sider.rename')}
      onBlur={({ target }) => onEnd(target.value)}
      onKeyDown={onKeyDown}
    />
  );
}
