/*
 * Draws rows of skills for the tabs, with an avatar, a name, a description and, outside selection,
 * the assistants that use the skill. The same row serves two modes: without a selection a click
 * opens the skill, with one it toggles the name. The caller owns the chosen names and the
 * highlighted name, and this code only reports clicks. Long lists are drawn in two passes to keep
 * the first one short.
 */
import { clsx } from 'clsx';
import { Puzzle, Trash2, Zap } from 'lucide-react';
import { type ReactNode, useDeferredValue } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import type { SkillInfo } from '../../../../common/records/skill.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import buttonStyles from '../../../base/widgets/IconButton.module.css';
import { EmptyState } from '../../../base/widgets/states.tsx';
import { toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { useAssistantList } from '../../../state/assistants/assistant-list.ts';
import { getSkillDisplayDescription, getSkillDisplayName } from '../../../state/skills/available-skills.ts';
import { LetterAvatar } from '../parts/LetterAvatar.tsx';
import parts from '../parts/parts.module.css';
import { formatNameList, getAssistantsUsingSkill, getSkillAvatarTone, getSkillGroup } from '../parts/skill-rules.ts';
import styles from './hub.module.css';

/** These fill the window, and the others follow without holding it up. */
const FIRST_ROWS = 24;
/**
 * Limits the avatars in one row; the assistants beyond it become a number.
 */
const MAX_STACKED = 4;

export interface TabProps {
  skills: readonly SkillInfo[];
  search: string;
  highlighted: string | undefined;
  onOpen(name: string): void;
}

/**
 * The search is left out because callers pass skills that are already filtered.
 */
interface SkillListProps extends Omit<TabProps, 'search'> {
  onDelete?(name: string): void;
  /** Given, rows are chosen instead of opened. */
  selection?: { names: readonly string[]; toggle(name: string): void };
}

/** The list's rows use no control of the kit: there may be hundreds. */
export function SkillList({ skills, highlighted, onOpen, onDelete, selection }: SkillListProps) {
  const { t } = useTranslation();
  const { assistants } = useAssistantList();
  // The deferred value starts at 0, so the first render draws at most 24 rows and a later one, of
  // lower priority, draws the rest. With 300 skills the count goes from 24 to 300. The lower bound
  // also lets short lists appear whole at once.
  const count = Math.max(useDeferredValue(skills.length, 0), FIRST_ROWS);
  // Stands after the hooks, which React needs to run in the same order on each render.
  if (skills.length === 0) return <EmptyState text={t('settings.skillsHub.noSearchResults')} />;

  function renderRow(skill: SkillInfo): ReactNode {
    const { name } = skill;
    const label = getSkillDisplayName(name, t);
    const description = getSkillDisplayDescription(skill, t);
    // Undefined outside selection, so React leaves the data-selected attribute out instead of
    // writing false.
    const isSelected = selection?.names.includes(name);
    // Shared by the checkbox and the text button. During selection the button leaves the tab
    // order, so the keyboard meets one control for the choice instead of two.
    const activate = () => (selection ? selection.toggle(name) : onOpen(name));
    return (
      <li
        key={name}
        ref={name === highlighted ? scrollToCentre : undefined}
        className={clsx(parts.row, styles.skill)}
        data-selected={isSelected}
        data-highlighted={name === highlighted}
      >
        {selection && (
          <input
            type="checkbox"
            className={clsx(parts.control, styles.tick)}
            aria-label={label}
            checked={isSelected}
            onChange={activate}
          />
        )}
        <SkillAvatar skill={skill} />
        <button type="button" className={clsx(parts.opener, styles.text)} tabIndex={selection && -1} onClick={activate}>
          <EllipsisText>{label}</EllipsisText>
          <span className={parts.description} title={description} dir="auto">
            {description}
          </span>
        </button>
        {!selection && <SkillUsedByStack assistants={getAssistantsUsingSkill(name, assistants)} />}
        {!selection && onDelete && (
          <button
            type="button"
            className={clsx(buttonStyles.button, buttonStyles.danger, parts.control, parts.onHover)}
            title={t('common.delete')}
            aria-label={t('common.delete')}
            onClick={() => onDelete(name)}
          >
            <Trash2 size={16} aria-hidden />
          </button>
        )}
      </li>
    );
  }

  return <ul className={parts.list}>{skills.slice(0, count).map(renderRow)}</ul>;
}

function SkillAvatar({ skill }: { skill: SkillInfo }) {
  const group = getSkillGroup(skill);
  // The other groups get a letter whose tone derives from the skill's name, so it does not depend
  // on the row's position.
  if (group !== 'extension' && group !== 'auto')
    return <LetterAvatar name={skill.name} tone={getSkillAvatarTone(skill.name)} />;
  return (
    <span className={parts.avatar}>
      {group === 'auto' ? <Zap size={18} aria-hidden /> : <Puzzle size={18} aria-hidden />}
    </span>
  );
}

function SkillUsedByStack({ assistants }: { assistants: readonly Assistant[] }) {
  const { t, i18n } = useTranslation();
  if (assistants.length === 0) return null;
  // The label names all the assistants, including those that get no avatar.
  const names = assistants.map((assistant) => toAssistantDisplayInfo(assistant, i18n.language).name);
  const label = t('settings.skillsHub.usedByTooltip', {
    count: names.length,
    names: formatNameList(names, i18n.language),
  });
  // Falling z-index values put earlier avatars on top. Six assistants give four avatars with the
  // values 4, 3, 2 and 1, followed by +2.
  return (
    <span className={clsx(parts.control, styles.users)} role="img" title={label} aria-label={label}>
      {assistants.slice(0, MAX_STACKED).map((assistant, index) => (
        <span key={assistant.id} style={{ zIndex: MAX_STACKED - index }}>
          <AssistantAvatar assistant={assistant} shape="circle" size={22} />
        </span>
      ))}
      {assistants.length > MAX_STACKED && <bdi className={styles.rest}>+{assistants.length - MAX_STACKED}</bdi>}
    </span>
  );
}

/**
 * As a ref it must keep its identity: an inline function would be called again after each render
 * and scroll the list back every time. React passes null when the row goes, hence the optional
 * call. Waiting for a frame puts the scroll after the commit that added the row.
 */
function scrollToCentre(row: HTMLElement | null): void {
  requestAnimationFrame(() => row?.scrollIntoView({ behavior: 'smooth', block: 'center' }));
}
