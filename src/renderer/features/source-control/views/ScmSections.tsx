/*
 * Stacks a section of repositories above one of changes and lets the user shift the height between
 * them. Folding, heights and view mode live in the shared UI state, which `ScmSections` and
 * `Section` both read. The stored height and the measured panel height give the height of the
 * changes body; the divider starts from that value and reports a wanted height, which is computed
 * again before it is stored. The grouped resources feed the buttons in the header as well as the
 * view below it.
 */
import { clsx } from 'clsx';
import { List, ListTree } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScmRepository, ScmResource, ScmStatus } from '../../../../common/records/source-control.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { TreeChevron } from '../../../base/widgets/TreeList.tsx';
import { groupScmResources } from '../store/resources.ts';
import {
  changeScmUi,
  computeChangesBodyHeight,
  SECTION_HEADER_PX,
  type SectionId,
  useScmUiStore,
} from '../store/ui-state.ts';
import { ScmActionButton } from './ScmActionButton.tsx';
import { ScmGroupsView } from './ScmGroupsView.tsx';
import { ScmRepositoryList } from './ScmRepositoryList.tsx';
import styles from './scm.module.css';

const KEYS = 'conversation.explorer.scm';
/**
 * How far one press of an arrow key moves the divider.
 */
const KEY_STEP_PX = 24;

interface ScmSectionsProps {
  repositories: ScmRepository[];
  repository: ScmRepository;
  status: ScmStatus | undefined;
  onOpen(resource: ScmResource): void;
}

export function ScmSections({ repositories, repository, status, onOpen }: ScmSectionsProps) {
  const { t } = useTranslation();
  const { collapsed, heights, viewMode } = useScmUiStore();
  // Undefined until the observer has reported for the first time, so `computeChangesBodyHeight`
  // has to cope with a missing panel height.
  const [panelPx, setPanelPx] = useState<number>();
  // A ref callback whose returned function React runs on detaching. `useCallback` keeps it the
  // same function; a new one on each render would make React disconnect the observer and build
  // another each time.
  const followHeight = useCallback((panel: HTMLDivElement) => {
    const observer = new ResizeObserver(() => setPanelPx(panel.clientHeight));
    observer.observe(panel);
    return () => observer.disconnect();
  }, []);

  const { staging } = repository.capabilities;
  const groups = useMemo(() => groupScmResources(status?.resources ?? [], staging), [status, staging]);
  // The working changes go by either id. Staged and blocked files stay out of the bulk actions in
  // the header, and without a working group the list is empty, so those buttons render nothing.
  const working = groups.find(({ id }) => id === 'unstaged' || id === 'changes')?.resources ?? [];
  const bulk = { repoId: repository.repo_id, resources: working, isBulk: true };
  // A fixed height makes sense only while both sections are open. In the other cases the changes
  // section gets no height and fills the room that is left.
  const isSplit = repositories.length > 1 && !collapsed.repositories && !collapsed.changes;
  const bodyPx = computeChangesBodyHeight(heights.changes, panelPx);
  // `undefined` is stored as it is and drops the user's height, so the next render computes one
  // without it. A number is stored as computed for the current panel, not as the raw pointer
  // distance.
  const resize = (px: number | undefined) =>
    changeScmUi({ heights: { changes: px === undefined ? px : computeChangesBodyHeight(px, panelPx) } });

  const headerActions = (
    <>
      <ScmActionButton {...bulk} action="discard" />
      {staging && <ScmActionButton {...bulk} action="stage" />}
      <IconButton
        icon={viewMode === 'list' ? ListTree : List}
        size="small"
        label={t(`${KEYS}.${viewMode === 'list' ? 'viewAsTree' : 'viewAsList'}`)}
        onClick={() => changeScmUi({ viewMode: viewMode === 'list' ? 'tree' : 'list' })}
      />
    </>
  );

  // The section's height includes its header: a body of 300 makes the section `SECTION_HEADER_PX +
  // 300` high. The `key` mounts the view anew for another repository, so state held inside it does
  // not carry over.
  return (
    <div ref={followHeight} className={styles.sections}>
      {repositories.length > 1 && (
        <Section id="repositories">
          <ScmRepositoryList repositories={repositories} selectedId={repository.repo_id} />
        </Section>
      )}
      {isSplit && <ScmSectionDivider bodyPx={bodyPx} onResize={resize} />}
      <Section id="changes" actions={headerActions} heightPx={isSplit ? SECTION_HEADER_PX + bodyPx : undefined}>
        <ScmGroupsView key={repository.repo_id} {...{ repository, status, groups, onOpen }} />
      </Section>
    </div>
  );
}

/**
 * Collapsing unmounts the children, so whatever they must remember has to live outside them. The
 * actions in the header stay.
 */
function Section(props: { id: SectionId; actions?: ReactNode; heightPx?: number; children: ReactNode }) {
  const { t } = useTranslation();
  const { id, heightPx } = props;
  const { collapsed } = useScmUiStore();
  // The click handler writes this value back as the new `collapsed` flag: an open section has
  // `true` here and so becomes collapsed.
  const isExpanded = !collapsed[id];
  const title = t(`${KEYS}.sections.${id}`);
  return (
    <section
      aria-label={title}
      className={clsx(styles.section, isExpanded && heightPx === undefined && styles.filling)}
      style={{ blockSize: heightPx }}
    >
      <div className={styles.header}>
        <button
          type="button"
          aria-expanded={isExpanded}
          className={styles.title}
          onClick={() => changeScmUi({ collapsed: { ...collapsed, [id]: isExpanded } })}
        >
          <TreeChevron isExpanded={isExpanded} />
          {title}
        </button>
        {props.actions}
      </div>
      {isExpanded && props.children}
    </section>
  );
}

/** Dragged upwards it gives the changes more room; a double click gives them their usual share again. */
function ScmSectionDivider({ bodyPx, onResize }: { bodyPx: number; onResize(px: number | undefined): void }) {
  const { t } = useTranslation();
  // Where the drag began and how high the body was then. A ref will do, as nothing on screen
  // depends on it.
  const start = useRef({ y: 0, bodyPx });

  function begin({ currentTarget, pointerId, clientY }: PointerEvent): void {
    start.current = { y: clientY, bodyPx };
    // Capturing keeps the move events coming when the pointer leaves the thin line. It also tells
    // `drag` that a drag is on, and the browser ends it when the pointer is released.
    currentTarget.setPointerCapture(pointerId);
  }

  function drag({ currentTarget, pointerId, clientY }: PointerEvent): void {
    // Counted from the start of the drag, not from the last move, so limits applied on the way do
    // not add up. From a body of 200 at y 400, moving to y 350 gives 200 - (350 - 400) = 250.
    if (currentTarget.hasPointerCapture(pointerId)) onResize(start.current.bodyPx - (clientY - start.current.y));
  }

  function step({ key }: KeyboardEvent): void {
    // Other keys find no direction and change nothing. With a body of 200, the up arrow asks for
    // 224 and the down arrow for 176.
    const direction = { ArrowUp: 1, ArrowDown: -1 }[key];
    if (direction) onResize(bodyPx + direction * KEY_STEP_PX);
  }

  return (
    <hr
      tabIndex={0}
      aria-label={t(`${KEYS}.sections.changes`)}
      aria-valuenow={bodyPx}
      className={styles.divider}
      onPointerDown={begin}
      onPointerMove={drag}
      onKeyDown={step}
      onDoubleClick={() => onResize(undefined)}
    />
  );
}
