import { lazyView } from '../../base/react/lazy-view.ts';

/** What pages hand to the layout as its `sider`. It loads only if it is ever drawn. */
export const ConversationWorkspacePanel = lazyView(
  () => import('../explorer/WorkspaceExplorerPanel.tsx'),
  'ConversationWorkspacePanel',
);
