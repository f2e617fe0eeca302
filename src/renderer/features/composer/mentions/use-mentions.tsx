import { type KeyboardEvent, type RefObject, type SyntheticEvent, useEffect, useId, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { eventBus, isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { mergeSelectedFiles, type SelectedFile } from '../../../state/files/selected-file.ts';
import { FileMentionMenu, SessionMentionMenu } from '../mention-menus.tsx';
import {
  findFileMentions,
  findSessionMentions,
  formatFileMention,
  formatSessionMention,
  getMentionHighlightRanges,
  insertTokenAtCaret,
  type MentionToken,
  parseFileMentionAt,
  parseSessionMentionAt,
  pruneSessionMentions,
  replaceMentionToken,
} from '../mention-tokens.ts';
import type { SendBoxProps } from '../send-box-props.ts';
import { useSessionMentionSearch } from '../session-mention-search.ts';
import { createFileLedger, getMatchKeys } from './file-ledger.ts';
import { HighlightLayer } from './HighlightLayer.tsx';
import { useFileCandidates } from './use-file-candidates.ts';
import { useTokenMenu } from './use-token-menu.ts';

type Edit = { text: string; caret: number };

interface Editor {
  /** Absent while no menu may open. */
  caret: number | undefined;
  menuId: string;
  apply(edit: Edit): void;
}

/** The `@` and `@@` of one composer. `isSuspended` while something else has the menu's place or its keys. */
export function useMentions(props: SendBoxProps, textRef: RefObject<HTMLTextAreaElement | null>, isSuspended: boolean) {
  const { value } = props;
  const menuId = useId();
  const [caret, setCaret] = useState(value.length);
  const [isComposing, setComposing] = useState(false);

  function apply(edit: Edit): void {
    props.onChange(edit.text);
    setCaret(edit.caret);
    requestAnimationFrame(() => {
      const area = textRef.current;
      area?.focus();
      // Unless the person has typed on meanwhile.
      if (area?.value === edit.text) area.setSelectionRange(edit.caret, edit.caret);
    });
  }

  const editor = { caret: isSuspended || props.disabled ? undefined : caret, menuId, apply };
  const sessions = useSessionMentions(props, editor, caret);
  const files = useFileMentions(props, editor);
  const open = [sessions, files].find(({ menu }) => menu);
  const ranges = getMentionHighlightRanges(
    findFileMentions(value),
    new Set(props.selectedWorkspaceItems.flatMap(getMatchKeys)),
    findSessionMentions(value),
    props.selectedSessions.flatMap(({ name }) => name ?? []),
  );
  const followCaret = (event: SyntheticEvent<HTMLTextAreaElement>) => setCaret(event.currentTarget.selectionStart);

  return {
    menu: open?.menu,
    hintKey: sessions.isOffered ? 'conversation.sendbox.hintWithSessions' : 'conversation.sendbox.hint',
    /** Stands just before the text area. */
    highlight: ranges.length > 0 && !isComposing && <HighlightLayer text={value} ranges={ranges} />,
    onKeyDown: (event: KeyboardEvent) => open?.onKeyDown(event) ?? false,
    inputProps: {
      onSelect: followCaret,
      onInput: followCaret,
      onCompositionStart: () => setComposing(true),
      onCompositionEnd: () => setComposing(false),
      ...(open && { 'aria-controls': menuId, 'aria-activedescendant': `${menuId}-${open.activeIndex}` }),
    },
  };
}

function useFileMentions(props: SendBoxProps, { caret, menuId, apply }: Editor) {
  const {
    conversationId,
    value,
    selectedWorkspaceItems: selected,
    onSelectedWorkspaceItemsChange: setSelected,
  } = props;
  const { t } = useTranslation();
  const { workspace, type = 'acp' } = useConversationContext() ?? {};
  const ledger = useMemo(() => createFileLedger(), []);
  const ownAppends = useMemo(() => new WeakSet<object>(), []);
  const { openToken, over, dismiss } = useTokenMenu(
    workspace && caret !== undefined ? parseFileMentionAt(value, caret) : undefined,
  );
  const { items, ...candidates } = useFileCandidates(openToken, workspace);

  useEventBusListener(`${type}.selected.file.append`, (appended, target) => {
    if (isForConversation(target, conversationId) && !ownAppends.has(appended)) ledger.noteAttached(appended);
  });

  useEffect(() => {
    const next = ledger.reconcile(selected, new Set(findFileMentions(value).map(({ query }) => query)));
    if (next !== selected) setSelected(next);
  }, [ledger, value, selected, setSelected]);

  function choose(file: SelectedFile, { start, end }: MentionToken): void {
    const mention = formatFileMention(file);
    if (!mention) return;
    const edit = replaceMentionToken(value, start, end, mention);
    const appended = [file];
    dismiss(parseFileMentionAt(edit.text, start + 1));
    apply(edit);
    setSelected(mergeSelectedFiles(selected, appended));
    ownAppends.add(appended);
    eventBus.emit(`${type}.selected.file.append`, appended, conversationId);
  }

  const { onKeyDown, menuProps } = over(items, choose);
  const menu = openToken && (
    <FileMentionMenu
      {...menuProps}
      {...candidates}
      id={menuId}
      label={t('messages.atFile.menuLabel')}
      loadingText={t('messages.atFile.loading')}
      emptyText={t(openToken.query ? 'conversation.workspace.search.empty' : 'messages.atFile.hint')}
    />
  );
  return { menu, onKeyDown, activeIndex: menuProps.activeIndex };
}

function useSessionMentions(props: SendBoxProps, { caret, menuId, apply }: Editor, insertionPoint: number) {
  const { conversationId, value, selectedSessions: selected, onSelectedSessionsChange: setSelected } = props;
  const { t } = useTranslation();
  const isOffered = props.crossSessionEnabled && !props.isTeamConversation;
  const { openToken, over, dismiss } = useTokenMenu(
    isOffered && caret !== undefined ? parseSessionMentionAt(value, caret) : undefined,
  );
  const query = openToken?.query ?? '';
  const { items, loading, loadMore } = useSessionMentionSearch({ query, conversationId, enabled: Boolean(openToken) });

  useEffect(() => {
    const names = new Map(selected.flatMap(({ id, name }) => (name === undefined ? [] : [[id, name] as const])));
    const kept = pruneSessionMentions(value, selected, names);
    if (kept.length < selected.length) setSelected(kept);
  }, [value, selected, setSelected]);

  function mention({ id, name }: { id: string; name: string }, edit: Edit): void {
    dismiss(findSessionMentions(edit.text).findLast(({ end }) => end <= edit.caret));
    apply(edit);
    setSelected([...selected.filter((session) => session.id !== id), { id, name }]);
  }

  useEventBusListener('sendbox.mention.session', (session, target) => {
    if (!isForConversation(target, conversationId)) return;
    mention(session, insertTokenAtCaret(value, insertionPoint, formatSessionMention(session.name)));
  });

  const { onKeyDown, menuProps } = over(items, (session, { start, end }) =>
    mention(session, replaceMentionToken(value, start, end, formatSessionMention(session.name))),
  );
  const menu = openToken && (
    <SessionMentionMenu
      {...menuProps}
      id={menuId}
      label={t('messages.atSession.menuLabel')}
      loading={loading}
      loadingText={t('messages.atFile.loading')}
      emptyText={t(query ? 'messages.atSession.empty' : 'messages.atSession.hint')}
      onReachEnd={loadMore}
    />
  );
  return { menu, onKeyDown, activeIndex: menuProps.activeIndex, isOffered };
}
