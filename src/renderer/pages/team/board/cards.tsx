/*
 * Draws the two kinds of activity cards, messages and tasks, with the parts they share: a party
 * with its colour dot, and a text cut to some lines above a footer. Names and colours come from
 * the team's tabs, so ids in the records are turned into members at render. A task card also shows
 * its blockers as chips, which go through the board's context to highlight the blocking task, or
 * open a popover if it is not shown.
 */
import { clsx } from 'clsx';
import { ArrowRight, ListTodo, Mail, Megaphone, Paperclip } from 'lucide-react';
import { type ReactNode, use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  TEAM_EVERYONE_ID,
  TEAM_USER_ID,
  type TeamMailboxMessage,
  type TeamTask,
} from '../../../../common/records/team.ts';
import { withoutSelectedSkills } from '../../../../common/selected-skills.ts';
import { Popover } from '../../../base/kit/index.ts';
import { useToday } from '../../../base/language/today.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { useTeamTabs } from '../tabs/team-tabs.ts';
import styles from './board.module.css';
import { formatActivityTime, isSystemMessage } from './items.ts';
import { TeamActivityContext } from './use-activity.ts';

/**
 * A status that is missing here, such as pending, yields undefined, and the tag is drawn without a
 * tone.
 */
const STATUS_TONES: Record<string, string> = { in_progress: 'info', completed: 'success', deleted: 'danger' };
const SHORT_ID_LENGTH = 6;

/**
 * A dropped message shows that in place of read or unread. An empty summary gives way to the
 * content, from which the selected skills are taken out. The type is named for system messages
 * alone.
 */
export function ActivityMessageCard({ message }: { message: TeamMailboxMessage }) {
  const { t } = useTranslation();
  const { from_agent_id, to_agent_id, read, is_dropped, files, msg_type } = message;
  return (
    <>
      <div className={styles.line}>
        <Mail size={14} aria-hidden />
        <Person id={from_agent_id} />
        <ArrowRight size={12} className={styles.arrow} aria-hidden />
        {to_agent_id === TEAM_EVERYONE_ID ? (
          <span className={clsx(styles.tag, styles.shrinks)} data-tone="info">
            <Megaphone size={12} aria-hidden />
            <EllipsisText>{t('team.activity.broadcast')}</EllipsisText>
          </span>
        ) : (
          <Person id={to_agent_id} />
        )}
        {is_dropped ? (
          <span className={clsx(styles.tag, styles.end)}>{t('messages.delivery.dropped')}</span>
        ) : (
          <span className={clsx(styles.tag, styles.end)} data-tone={read ? 'success' : 'warning'}>
            {t(read ? 'team.activity.read' : 'team.activity.unread')}
          </span>
        )}
      </div>
      <CardText text={message.summary || withoutSelectedSkills(message.content)} lines={3} timeMs={message.created_at}>
        {isSystemMessage(message) && <span className={styles.tag}>{t(`team.activity.msgType.${msg_type}`)}</span>}
        {files.length > 0 && (
          <span className={styles.line}>
            <Paperclip size={12} aria-hidden />
            {t('team.activity.attachments', { count: files.length })}
          </span>
        )}
      </CardText>
    </>
  );
}

/**
 * The status itself is the default text of its translation, so one that the language files do not
 * know still shows a word. Without blocked_by there are simply no chips.
 */
export function ActivityTaskCard({ task }: { task: TeamTask }) {
  const { t } = useTranslation();
  const { subject, status, owner, blocked_by = [] } = task;
  return (
    <>
      <div className={styles.line}>
        <ListTodo size={14} aria-hidden />
        <EllipsisText dir="auto" className={styles.subject}>
          {subject}
        </EllipsisText>
        <span className={clsx(styles.tag, styles.end)} data-tone={STATUS_TONES[status]}>
          {t(`team.activity.status.${status}`, status)}
        </span>
      </div>
      <Person id={owner} />
      {blocked_by.map((id) => (
        <BlockedByChip key={id} id={id} />
      ))}
      <CardText text={task.description ?? ''} lines={2} timeMs={task.created_at} />
    </>
  );
}

/**
 * Takes a ready name and colour and not an id, so that the fallback lane, which is no member, can
 * use it too.
 */
export function Party({ name, color }: { name: string; color: string }) {
  return (
    <span className={styles.line}>
      <span className={styles.dot} style={{ background: color }} />
      <EllipsisText dir="auto">{name}</EllipsisText>
    </span>
  );
}

/**
 * Returns a function and not a name, because a hook may not be called under a condition, and the
 * chip needs a name only when the blocker is known and has an owner.
 */
function useNameOf() {
  const { t } = useTranslation();
  const { assistants } = useTeamTabs();
  return (id: string | undefined) => {
    if (!id || id === TEAM_USER_ID) return t('team.activity.userIdentity');
    // An id that matches no present assistant is shown as it is.
    return assistants.find(({ slot_id }) => slot_id === id)?.assistant_name ?? id;
  };
}

function Person({ id }: { id: string | undefined }) {
  return <Party name={useNameOf()(id)} color={useTeamTabs().colorOf(id)} />;
}

function BlockedByChip({ id }: { id: string }) {
  const { t } = useTranslation();
  const { resolve, highlightTask } = use(TeamActivityContext);
  const nameOf = useNameOf();
  // A click first tries to highlight the blocker on the board, and the popover opens only if that
  // returns false. Closing never highlights, since opens is then false and the call is skipped.
  const [isOpen, setOpen] = useState(false);
  // Undefined if the blocker cannot be resolved. The label then shows the start of its id,
  // 'a1b2c3' for 'a1b2c3d4', and the popover says that it is unknown.
  const task = resolve(id);
  const label = task
    ? t('team.activity.blockedByNamed', { name: task.subject })
    : t('team.activity.blockedBy', { id: id.slice(0, SHORT_ID_LENGTH) });
  // A missing owner leaves a falsy entry, which is filtered out before joining, so no separator is
  // left hanging.
  const state = task && [t(`team.activity.status.${task.status}`, task.status), task.owner && nameOf(task.owner)];

  return (
    <Popover
      open={isOpen}
      trigger="click"
      onOpenChange={(opens) => setOpen(opens && !highlightTask(id))}
      content={
        <div className={styles.blocker}>
          <p dir="auto">{task?.subject ?? t('team.activity.blockerUnknown')}</p>
          {state && <p className={styles.line}>{state.filter(Boolean).join(' · ')}</p>}
        </div>
      }
    >
      <button type="button" className={clsx(styles.tag, styles.chip)} data-tone="danger">
        <EllipsisText>{label}</EllipsisText>
      </button>
    </Popover>
  );
}

/** The text of a card, cut to some lines, and the footer under it. */
function CardText({
  text,
  lines,
  timeMs,
  children,
}: {
  text: string;
  /**
   * The number of lines left while collapsed. Expanding lifts the limit altogether.
   */
  lines: number;
  timeMs: number;
  /**
   * Stands in the footer before the button and the time, and is shown even when there is no text.
   */
  children?: ReactNode;
}) {
  const { t } = useTranslation();
  const box = useRef<HTMLParagraphElement>(null);
  const [isExpanded, setExpanded] = useState(false);
  // Turns false once the text is expanded, as nothing is cut any more. That is why the button also
  // asks for isExpanded, or there would be no way to collapse.
  const [overflows, setOverflows] = useState(false);
  const time = formatActivityTime(timeMs, useToday());

  // The observer reports once at the start and then at each change of size, as when a lane gets
  // narrower. The text is a dependency because a new one can fill the same cut box, which would
  // then report nothing.
  useEffect(() => {
    const element = box.current;
    // Without text there is no paragraph to measure, and an earlier true must not leave the button
    // behind.
    if (!element || !text) return setOverflows(false);
    // Five lines of 20 px cut to three give 100 - 60 = 40, so the text overflows. A difference of
    // 1 is put down to rounding.
    const observer = new ResizeObserver(() => setOverflows(element.scrollHeight - element.clientHeight > 1));
    observer.observe(element);
    return () => observer.disconnect();
  }, [text]);

  return (
    <>
      {text && (
        <p ref={box} dir="auto" className={styles.text} style={{ WebkitLineClamp: isExpanded ? 'unset' : lines }}>
          {text}
        </p>
      )}
      <div className={styles.line}>
        {children}
        {(overflows || isExpanded) && (
          <button
            type="button"
            className={styles.expand}
            aria-expanded={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
          >
            {t(isExpanded ? 'team.activity.collapse' : 'team.activity.expand')}
          </button>
        )}
        <time className={styles.end} title={time.full}>
          <bdi>{time.label}</bdi>
        </time>
      </div>
    </>
  );
}
