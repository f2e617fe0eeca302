import { type PropsWithChildren, type ReactNode, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { blurActiveElement } from '../../base/keyboard/focus.ts';
import { touchScreen } from '../../base/platform/media-query.ts';
import { TITLEBAR_ACTIONS_SLOT_ID } from '../../base/viewport/actions-slot.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { PreviewSplit } from '../preview/PreviewSplit.tsx';
import styles from './ChatLayout.module.css';
import { ConversationTitleMinimap } from './minimap/ConversationTitleMinimap.tsx';
import { ChatTitleEditor } from './title/ChatTitleEditor.tsx';

type ChatLayoutProps = PropsWithChildren<{
  conversation_id: string;
  title: string;
  /** Before the title, such as the agent's logo. */
  headerLeading?: ReactNode;
  /** Takes a new title in the conversation's place, and answers whether it was stored. */
  onRenameTitle?(title: string): Promise<boolean>;
  /** Under the header. */
  tabsSlot?: ReactNode;
  /** Controls at the header's end. */
  headerExtra?: ReactNode;
  /** The page belongs to a project, whose preview the frame shows. */
  previewHosted?: boolean;
  /** The workspace's panel and what goes with it. This layout has no side pane, and shows none of them. */
  sider?: ReactNode;
  siderTitle?: string;
  workspaceEnabled?: boolean;
  workspacePath?: string;
  isTemporaryWorkspace?: boolean;
  workspacePreferenceKey?: string;
}>;

/** The frame of an open conversation. On a phone the title bar stands in for its header. */
export function ChatLayout({
  conversation_id,
  title,
  headerLeading,
  headerExtra,
  onRenameTitle,
  tabsSlot,
  previewHosted,
  children,
}: ChatLayoutProps) {
  const isMobile = useIsMobile();
  const minimap = conversation_id !== '' && (
    <ConversationTitleMinimap
      key={`minimap:${conversation_id}`}
      conversation_id={conversation_id}
      hideTrigger={isMobile}
    />
  );
  return (
    <div className={styles.layout}>
      {isMobile && minimap}
      {isMobile ? (
        <TitleBarActions key={tabsSlot ? undefined : conversation_id}>{headerExtra}</TitleBarActions>
      ) : (
        <div className={`chat-layout-header ${styles.header}`}>
          <div className={styles.titleArea}>
            {headerLeading}
            <ChatTitleEditor conversationId={conversation_id} title={title} onRename={onRenameTitle} />
            {minimap && <div className={styles.search}>{minimap}</div>}
          </div>
          <div className={styles.extra}>{headerExtra}</div>
        </div>
      )}
      {tabsSlot}
      <PreviewSplit conversationId={conversation_id} previewHosted={previewHosted}>
        {children}
      </PreviewSplit>
    </div>
  );
}

function TitleBarActions({ children }: PropsWithChildren) {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  useEffect(() => {
    // The title bar draws its slot in the same pass as this view, since both follow one flag.
    setSlot(document.getElementById(TITLEBAR_ACTIONS_SLOT_ID));
    // On a phone, an open keyboard would cover the conversation that has just been chosen.
    const frame = requestAnimationFrame(() => touchScreen.get() && blurActiveElement());
    return () => cancelAnimationFrame(frame);
  }, []);
  return slot && createPortal(children, slot);
}
