/*
 * Shows the changes of a repository as rows with their own action buttons. The groups and the view
 * settings are turned into one flat array of rows, and `TreeList` calls back for the props,
 * content and actions of a row. Activating a file goes out through `onOpen`; activating a
 * directory changes the shared UI state, which comes back as a new array of rows. The store's last
 * outcome marks the files an action failed on.
 */
import { clsx } from 'clsx';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { parentRelativePath } from '../../../../common/records/explorer.ts';
import type { ScmRepository, ScmResource, ScmStatus } from '../../../../common/records/source-control.ts';
import { useStore } from '../../../base/react/store.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { TreeChevron, TreeList } from '../../../base/widgets/TreeList.tsx';
import { scmStore } from '../store/actions.ts';
import { classifyScmState, getResourceName, getResourcePath, type ScmGroup } from '../store/resources.ts';
import { changeScmUi, useScmUiStore } from '../store/ui-state.ts';
import { type ChangeRow, collectScmDirKeys, listChangeRows } from './rows.ts';
import { ScmActionButton } from './ScmActionButton.tsx';
import styles from './scm.module.css';

const KEYS = 'conversation.explorer.scm';
/**
 * Looked up by the class from `classifyScmState`, not by the raw state. A class without an entry
 * gets no hint, and the row's tooltip falls back to the file's path.
 */
const HINT_KEYS: Record<string, string> = { conflicted: 'conflictedHint', opaque: 'opaqueHint' };

interface ScmGroupsViewProps {
  repository: ScmRepository;
  status: ScmStatus | undefined;
  groups: ScmGroup[];
  onOpen(resource: ScmResource): void;
}

/** The changed files of one repository, as a list or a tree. */
export function ScmGroupsView({ repository, status, groups, onOpen }: ScmGroupsViewProps) {
  const { t } = useTranslation();
  const { selectedResource, outcome } = useStore(scmStore.view);
  const { viewMode, treeExpanded } = useScmUiStore();
  // Has to run before the early return below, as hooks must be called in the same order on each
  // render.
  const rows = useMemo(() => listChangeRows(groups, { viewMode, treeExpanded }), [groups, viewMode, treeExpanded]);
  // A missing status means loading. A status without changes is a different case and gets the
  // `noChanges` note further down.
  if (!status) return <LoadingState />;
  // Only a partial outcome names single rows. Its keys are compared with `row.key`, so both must
  // be built the same way.
  const failedKeys = outcome?.kind === 'partial' ? outcome.failedRowKeys : [];
  // Stays undefined when no group is `unstaged`, and then no row matches it in `getRowProps`. The
  // rows of a group called `changes` therefore get no dividing line.
  const firstWorking = groups.find(({ id }) => id === 'unstaged') && rows.find(isWorkingRow);

  // Serves both `onActivate` and `onToggle`. A group heading falls through both checks, so
  // activating it does nothing.
  function activate(row: ChangeRow): void {
    if (row.kind === 'resource') onOpen(row.resource);
    if (row.kind !== 'directory') return;
    // A missing or empty `treeExpanded` stands for a fully open tree, so the first toggle has to
    // start from the full list of directories. With `docs` and `src` open, closing `src` stores
    // `docs`; starting from an empty list would store `src` and close `docs` instead. Paths carry
    // no group, so a directory found in two groups opens and closes in both.
    changeScmUi({ treeExpanded: toggled(treeExpanded?.length ? treeExpanded : collectScmDirKeys(groups), row.path) });
  }

  function getRowProps(row: ChangeRow) {
    // Without a heading, only this line parts the working changes from the staged ones above.
    const className = clsx(
      row.kind === 'group' && styles.group,
      row === firstWorking && row !== rows[0] && styles.apart,
    );
    if (row.kind !== 'resource') return { className, title: row.kind === 'directory' ? row.path : undefined };
    // A hint takes the place of the path in the tooltip; a directory shows its path and a heading
    // has no tooltip.
    const hintKey = HINT_KEYS[classifyScmState(row.resource.state)];
    return { className, title: hintKey ? t(`${KEYS}.${hintKey}`) : getResourcePath(row.resource) };
  }

  function renderRow(row: ChangeRow) {
    if (row.kind === 'resource') {
      return (
        <ScmResourceRow
          resource={row.resource}
          hasFailed={failedKeys.includes(row.key)}
          isInTree={viewMode === 'tree'}
        />
      );
    }
    if (row.kind === 'directory') {
      return (
        <>
          <TreeChevron isExpanded={row.isExpanded} />
          <EllipsisText dir="ltr">{row.label}</EllipsisText>
        </>
      );
    }
    return (
      <span className={styles.groupTexts}>
        <span className={styles.groupTitle}>{t(`${KEYS}.groups.${row.group.id}`)}</span>
        {row.group.id === 'blocked' && <span>{t(`${KEYS}.actions.blockedHint`)}</span>}
      </span>
    );
  }

  return (
    <>
      {repository.state === 'refreshing' && <Spinner size={14} className={styles.refreshing} />}
      {status.degraded && <p className={styles.note}>{t(`${KEYS}.degraded`)}</p>}
      {status.truncated && <p className={styles.note}>{t(`${KEYS}.truncated`)}</p>}
      {groups.length === 0 ? (
        <p className={styles.note}>{t(`${KEYS}.noChanges`)}</p>
      ) : (
        <TreeList
          label={t(`${KEYS}.sections.changes`)}
          rows={rows}
          selectedKey={selectedResource}
          onActivate={activate}
          onToggle={activate}
          getRowProps={getRowProps}
          renderRow={renderRow}
          renderActions={(row) => <RowActions row={row} repository={repository} />}
        />
      )}
    </>
  );
}

/**
 * A directory row has no resource to ask, so its key decides: `listTreeRows` prefixes it with the
 * group id, as in `unstaged/src`. The key of a heading is the bare group id, without a slash, and
 * does not match.
 */
function isWorkingRow(row: ChangeRow): boolean {
  return row.kind === 'resource' ? row.resource.staged === false : row.key.startsWith('unstaged/');
}

function ScmResourceRow(props: { resource: ScmResource; hasFailed: boolean; isInTree: boolean }) {
  const { t } = useTranslation();
  const { resource } = props;
  // The state becomes part of two translation keys and of `data-state`. An opaque one is replaced
  // by `unknown`, so that a value without texts or styles does not get there.
  const state = classifyScmState(resource.state) === 'opaque' ? 'unknown' : resource.state;
  const name = getResourceName(resource);
  // A renamed file without a known former name is shown by its present name alone.
  const from = state === 'renamed' ? resource.rename_from : undefined;
  const isAlarming = props.hasFailed || state === 'conflicted';
  // The parent path is added in the flat list only; in the tree the directory rows above already
  // give it.
  return (
    <>
      <span className={styles.badge} data-state={state} role="img" aria-label={t(`${KEYS}.state.${state}`)}>
        {t(`${KEYS}.badge.${state}`)}
      </span>
      <span dir="ltr" className={clsx(styles.name, isAlarming && styles.error, state === 'deleted' && styles.deleted)}>
        {from ? t(`${KEYS}.renamedFrom`, { from, to: name }) : name}
      </span>
      {!props.isInTree && (
        <span dir="ltr" className={styles.aside}>
          {parentRelativePath(getResourcePath(resource))}
        </span>
      )}
    </>
  );
}

/**
 * A heading acts on its whole group, a file row on itself, and a directory row has no actions.
 */
function RowActions({ row, repository: { repo_id, capabilities } }: { row: ChangeRow; repository: ScmRepository }) {
  if (row.kind === 'directory') return null;
  const isBulk = row.kind === 'group';
  const resources = isBulk ? row.group.resources : [row.resource];
  // The first resource speaks for the whole group, which relies on groups not mixing staged and
  // unstaged files. `true` gives unstage alone, `false` gives discard and stage. `undefined`, as
  // in a repository without staging, gives discard alone.
  const staged = capabilities.staging ? resources[0]?.staged : undefined;
  const shared = { repoId: repo_id, resources, isBulk };
  return (
    <>
      {!staged && <ScmActionButton {...shared} action="discard" />}
      {staged !== undefined && <ScmActionButton {...shared} action={staged ? 'unstage' : 'stage'} />}
    </>
  );
}
