import { type KeyboardEvent, type RefObject, type SyntheticEvent, useEffect, useId, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import type { SelectedSession } from '../../../state/conversations/selected-session.ts';
import { eventBus, isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { mergeSelectedFiles, type SelectedFile } from '../../../state/files/selected-file.ts';
import { editText, type TextEdit } from '../edit-text.ts';
import { isLongText } from '../long-text.ts';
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
import { useMenuChoice, useTokenMenu } from './use-token-menu.ts';

interface Editor {
  /** What the text becomes with this mention in the token's place. */
  replaceToken(token: MentionToken, mention: string): TextEdit;
  /** The token that a menu may open for: `parse` finds it at the caret, unless it stands for something attached. */
  findOpenToken(parse: typeof parseFileMentionAt): MentionToken | undefined;
  menuId: string;
  apply(edit: TextEdit): void;
  submit(): void;
}

/**
 * The `@` and `@@` of one composer. `isSuspended` while something else has the menu's place or its keys. `submit` is for
 * an Enter that waited for a menu in which there was nothing to choose.
 */
export function useMentions(
  props: SendBoxProps,
  textRef: RefObject<HTMLTextAreaElement | null>,
  isSuspended: boolean,
  submit: () => void,
) {
  const { value } = props;
  const menuId = useId();
  const [caret, setCaret] = useState(value.length);
  const [isComposing, setComposing] = useState(false);
  /** Another menu may be open by now, which this one would cover. */
  const [isLeft, setLeft] = useState(false);

  function apply(edit: TextEdit): void {
    if (textRef.current) editText(textRef.current, edit, props.onChange);
    setCaret(edit.caret);
  }

  function replaceToken({ start, end }: MentionToken, mention: string): TextEdit {
    const edit = replaceMentionToken(value, start, end, mention);
    // Whoever did not wait for the menu has written on.
    return { ...edit, caret: edit.caret + Math.max(0, caret - end) };
  }

  const ranges = getMentionHighlightRanges(
    findFileMentions(value),
    new Set(props.selectedWorkspaceItems.flatMap(getMatchKeys)),
    findSessionMentions(value),
    props.selectedSessions.flatMap(({ name }) => name ?? []),
  );
  function findOpenToken(parse: typeof parseFileMentionAt): MentionToken | undefined {
    const token = isSuspended || isLeft || props.disabled ? undefined : parse(value, caret);
    return ranges.some(({ start }) => start === token?.start) ? undefined : token;
  }

  const editor = { findOpenToken, replaceToken, menuId, apply, submit };
  const sessions = useSessionMentions(props, editor, caret);
  const files = useFileMentions(props, editor);
  const open = [sessions, files].find(({ menu }) => menu);
  function followCaret({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>): void {
    setCaret(currentTarget.selectionStart);
    setLeft(false);
  }

  return {
    menu: open?.menu,
    hintKey: sessions.isOffered ? 'conversation.sendbox.hintWithSessions' : 'conversation.sendbox.hint',
    /** Stands just before the text area. */
    highlight: ranges.length > 0 && !isComposing && !isLongText(value) && (
      <HighlightLayer text={value} ranges={ranges} />
    ),
    onKeyDown: (event: KeyboardEvent) => open?.onKeyDown(event) ?? false,
    inputProps: {
      onSelect: followCaret,
      onInput: followCaret,
      onBlur: () => setLeft(true),
      onCompositionStart: () => setComposing(true),
      onCompositionEnd: () => setComposing(false),
      ...(open && { 'aria-controls': menuId, 'aria-activedescendant': `${menuId}-${open.activeIndex}` }),
    },
  };
}

function useFileMentions(props: SendBoxProps, { findOpenToken, replaceToken, menuId, apply, submit }: Editor) {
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
  const tokenMenu = useTokenMenu(value, workspace ? findOpenToken(parseFileMentionAt) : undefined);
  const { openToken, dismiss } = tokenMenu;
  const candidates = useFileCandidates(openToken, workspace);

  useEventBusListener(`${type}.selected.file.append`, (appended, target) => {
    if (isForConversation(target, conversationId) && !ownAppends.has(appended)) ledger.noteAttached(appended);
  });

  useEffect(() => {
    const queries = findFileMentions(value).map(({ query }) => query);
    const next = ledger.reconcile(selected, queries);
    // What has been changed since is drawn next, and reconciled then.
    if (next !== selected) setSelected((current) => (current === selected ? next : current));
  }, [ledger, value, selected, setSelected]);

  function choose(file: SelectedFile, token: MentionToken): void {
    const mention = formatFileMention(file);
    if (!mention) return;
    const edit = replaceToken(token, mention);
    const appended = [file];
    dismiss(parseFileMentionAt(edit.text, token.start + 1));
    apply(edit);
    setSelected(mergeSelectedFiles(selected, appended));
    ownAppends.add(appended);
    eventBus.emit(`${type}.selected.file.append`, appended, conversationId);
  }

  const { onKeyDown, menuProps } = useMenuChoice(tokenMenu, candidates, { choose, submit });
  const emptyKey = openToken?.query ? 'conversation.workspace.search.empty' : 'messages.atFile.hint';
  const menu = openToken && (
    <FileMentionMenu
      {...menuProps}
      id={menuId}
      loading={candidates.isSearching && candidates.items.length === 0}
      getSubtitle={candidates.getSubtitle}
      label={t('messages.atFile.menuLabel')}
      loadingText={t('messages.atFile.loading')}
      emptyText={t(candidates.hasFailed ? 'conversation.skill_generator.load_error' : emptyKey)}
    />
  );
  return { menu, onKeyDown, activeIndex: menuProps.activeIndex };
}

function useSessionMentions(
  props: SendBoxProps,
  { findOpenToken, replaceToken, menuId, apply, submit }: Editor,
  insertionPoint: number,
) {
  const { conversationId, value, selectedSessions: selected, onSelectedSessionsChange: setSelected } = props;
  const { t } = useTranslation();
  const isOffered = props.crossSessionEnabled && !props.isTeamConversation;
  const tokenMenu = useTokenMenu(value, isOffered ? findOpenToken(parseSessionMentionAt) : undefined);
  const { openToken, dismiss } = tokenMenu;
  const query = openToken?.query ?? '';
  const search = useSessionMentionSearch({ query, conversationId, enabled: Boolean(openToken) });

  /** Every conversation that was mentioned, the latest last: a token that is whole again finds its own here. */
  const remembered = useMemo(() => new Map<string, SelectedSession & { name: string }>(), []);
  useEffect(() => {
    for (const { id, name } of selected) {
      if (name === undefined) continue;
      remembered.delete(id);
      remembered.set(id, { id, name });
    }
    const unselected = [...remembered.values()].filter(({ id }) => !selected.some((session) => session.id === id));
    const names = new Map([...remembered.values()].map(({ id, name }) => [id, name]));
    const next = pruneSessionMentions(value, [...selected, ...unselected.toReversed()], names);
    if (next.length !== selected.length || next.some((session, index) => session !== selected[index]))
      setSelected(next);
  }, [remembered, value, selected, setSelected]);

  function mention({ id, name }: { id: string; name: string }, edit: TextEdit): void {
    dismiss(findSessionMentions(edit.text).findLast(({ end }) => end <= edit.caret));
    apply(edit);
    setSelected([...selected.filter((session) => session.id !== id), { id, name }]);
  }

  useEventBusListener('sendbox.mention.session', (session, target) => {
    if (!isForConversation(target, conversationId)) return;
    mention(session, insertTokenAtCaret(value, insertionPoint, formatSessionMention(session.name)));
  });

  const { onKeyDown, menuProps } = useMenuChoice(
    tokenMenu,
    { ...search, isSearching: search.loading, getId: ({ id }) => id },
    {
      choose: (session, token) => mention(session, replaceToken(token, formatSessionMention(session.name))),
      submit,
    },
  );
  const emptyKey = query ? 'messages.atSession.empty' : 'messages.atSession.hint';
  const menu = openToken && (
    <SessionMentionMenu
      {...menuProps}
      id={menuId}
      label={t('messages.atSession.menuLabel')}
      loading={search.loading}
      loadingText={t('messages.atFile.loading')}
      emptyText={t(search.hasFailed ? 'common.failed' : emptyKey)}
      onReachEnd={search.loadMore}
    />
  );
  return { menu, onKeyDown, activeIndex: menuProps.activeIndex, isOffered };
}
