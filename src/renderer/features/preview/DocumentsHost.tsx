import { useEffect } from 'react';
import { onSignOut } from '../../base/auth/session.ts';
import { useStore } from '../../base/react/store.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import { PreviewToolbarExtrasProvider, TOOLBAR_SLOT } from '../../state/preview-tabs/viewer.ts';
import { openDocuments, updateOpenDocuments } from './open-documents.ts';
import styles from './panel/panel.module.css';
import { TabView } from './viewers/TabView.tsx';

const NO_EDITOR = { viewMode: 'preview', isSplit: false, inspectMode: false, onChange() {} } as const;

/** The documents looked at last, one above the other. They outlive the panel, and so the reader's place and a form. */
export function DocumentsHost() {
  const { activeTabId, isOpen } = useStore(previewStore);
  const documents = useStore(openDocuments);
  useEffect(() => {
    updateOpenDocuments();
    return previewStore.subscribe(updateOpenDocuments);
  }, []);
  useEffect(() => onSignOut(() => openDocuments.set([])), []);
  // In an order that never changes: a frame that moves would load anew.
  const tabs = documents.map(({ tab }) => tab).sort((a, b) => (a.id < b.id ? -1 : 1));
  return tabs.map((tab) => {
    const isShown = isOpen && tab.id === activeTabId;
    return (
      <div key={tab.id} className={styles.document} data-hidden={!isShown || undefined}>
        <PreviewToolbarExtrasProvider value={isShown ? TOOLBAR_SLOT : null}>
          <TabView {...NO_EDITOR} tab={tab} />
        </PreviewToolbarExtrasProvider>
      </div>
    );
  });
}
