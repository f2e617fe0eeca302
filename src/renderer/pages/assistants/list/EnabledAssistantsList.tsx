/*
 * Shows assistants as rows that can be put in order by dragging a handle. The parent owns the
 * order: a drop is reported through `onReorder` with two ids, and the rows move for good once a
 * new `assistantOrder` comes back. Dragging is off during a search, and the hint above the rows
 * then says so.
 */
import { useSortable } from '@dnd-kit/sortable';
import { clsx } from 'clsx';
import { Bot, GripVertical } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { Reorder } from '../../../base/widgets/Reorder.tsx';
import { EmptyState } from '../../../base/widgets/states.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { assistantSourceGroup } from '../../../state/assistants/assistant-helpers.ts';
import { sortAssistantsByOrder } from '../../../state/assistants/assistant-order.ts';
import styles from './list.module.css';
import {
  type AssistantActions,
  type AssistantItemProps,
  AssistantRuntimeBadge,
  ChatButton,
  EnabledSwitch,
  OpeningName,
  useFirstScreenFirst,
} from './parts.tsx';
import { localizedName } from './texts.ts';

/**
 * Keyed by the group that `assistantSourceGroup` returns, not by the raw `source` of the record.
 */
const SOURCE_LABELS = {
  builtin: 'settings.assistantSourceOfficial',
  cli: 'settings.assistantSourceCli',
  custom: 'settings.assistantSourceCustom',
};

interface EnabledAssistantsListProps extends AssistantActions {
  assistants: Assistant[];
  assistantOrder: string[];
  searchActive: boolean;
  onReorder(movedId: string, targetId: string): void;
}

export function EnabledAssistantsList(props: EnabledAssistantsListProps) {
  const { assistants, assistantOrder, searchActive, onReorder, ...actions } = props;
  const { t } = useTranslation();
  // The same array feeds `Reorder` and the rows, so the order that dragging works with is the one
  // on screen.
  const rows = useFirstScreenFirst(sortAssistantsByOrder(assistants, assistantOrder));
  // A search hides rows between those shown. With the order A, B, C, D and only A and D visible,
  // dropping D on A would also move it past B and C unseen. A single row has nowhere to go.
  const draggable = !searchActive && rows.length > 1;
  return (
    <div className={styles.pane}>
      <p className={clsx(styles.hint, searchActive && styles.warning)}>
        {t(searchActive ? 'settings.assistantReorderSearchDisabled' : 'settings.assistantReorderHint')}
      </p>
      {rows.length === 0 && <EmptyState icon={Bot} text={t('settings.myAssistantsEmpty')} />}
      <Reorder items={rows} onMove={onReorder}>
        <ul className={styles.rows}>
          {rows.map((assistant, place) => (
            <EnabledAssistantRow key={assistant.id} {...{ assistant, place, draggable }} {...actions} />
          ))}
        </ul>
      </Reorder>
    </div>
  );
}

/**
 * The whole row moves, but the drag listeners sit on the handle alone, so the name, chat button
 * and switch keep their ordinary clicks.
 */
function EnabledAssistantRow({ draggable, ...item }: AssistantItemProps & { draggable: boolean }) {
  const { assistant, localeKey } = item;
  const { t } = useTranslation();
  // The id has to be the assistant's own, as that is what ties this row to its entry in the list
  // given to `Reorder`.
  const sortable = useSortable({ id: assistant.id, disabled: !draggable });
  // Only the vertical part of `transform` is used, which keeps the row in its column and at its
  // size: a shift of x 12 and y 40 becomes translateY(40px). At rest it is null and no style is
  // set.
  const { transform, transition, isDragging } = sortable;
  return (
    <li
      ref={sortable.setNodeRef}
      className={clsx(styles.row, isDragging && styles.dragged)}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
    >
      <button
        type="button"
        ref={sortable.setActivatorNodeRef}
        {...sortable.attributes}
        {...sortable.listeners}
        className={styles.handle}
        disabled={!draggable}
        aria-label={`${t('settings.assistantReorderHintShort')}: ${localizedName(assistant, localeKey)}`}
      >
        <GripVertical size={16} aria-hidden />
      </button>
      <AssistantAvatar assistant={assistant} shape="circle" size={20} />
      <OpeningName {...item} />
      <span className={styles.tag}>{t(SOURCE_LABELS[assistantSourceGroup(assistant.source)])}</span>
      <span className={styles.end}>
        <ChatButton {...item} />
        <AssistantRuntimeBadge assistant={assistant} />
        <EnabledSwitch {...item} />
      </span>
    </li>
  );
}
