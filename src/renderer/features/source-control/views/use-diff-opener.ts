/*
 * Returns a function that selects a changed file, reads its diff and shows it in the preview. The
 * selection in the store also serves as the mark of the request: a diff that arrives late is
 * dropped when the key no longer matches.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScmRepository, ScmResource } from '../../../../common/records/source-control.ts';
import { openPreview } from '../../../state/preview-tabs/operations.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';
import { scmStore } from '../store/actions.ts';
import { getResourceName, scmDiffRange, scmResourceKey } from '../store/resources.ts';

/** Selects a changed file and opens its diff in the preview, unless something else is selected before it has come. */
export function useDiffOpener() {
  const { t } = useTranslation();
  const isMounted = useRef(false);
  useEffect(() => {
    // Set in the effect, not just as the initial value, because React's strict mode runs the
    // cleanup and then the effect again.
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);

  return async ({ repo_id, capabilities }: ScmRepository, resource: ScmResource): Promise<void> => {
    const key = scmResourceKey(resource);
    // Read before the wait, so the diff goes to the scope in which the file was chosen, even if
    // another is current by then.
    const { scopeKey } = previewStore.get();
    scmStore.selectResource(key);
    // A failed read is logged and yields `undefined`, which the check below treats as nothing to
    // open.
    const diff = await scmStore
      .getScmDiff({ repository: repo_id, file: resource.file, ...scmDiffRange(resource, capabilities.staging) })
      .catch((error: unknown) => console.warn('[scm] The diff could not be read:', error));
    if (!diff || !isMounted.current || scmStore.view.get().selectedResource !== key) return;
    const text = diff.binary ? t('conversation.explorer.scm.diff.binary') : diff.patch;
    const name = getResourceName(resource);
    openPreview(
      text || t('conversation.explorer.scm.diff.empty'),
      'diff',
      { file_name: name, title: name },
      { scopeKey },
    );
  };
}
