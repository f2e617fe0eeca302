/*
 * Routes text and file events from other views into this chat's draft. Events that name a
 * conversation go to that one, and those without a target go to the active chat; a chat outside a
 * team counts as active.
 */
import { useEffect } from 'react';
import { isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { mergeSelectedFiles } from '../../../state/files/selected-file.ts';
import { setSendBoxHandler } from '../../../state/preview-tabs/operations.ts';
import { updateSendBoxDraft } from '../../composer/drafts.ts';
import { followOutgoing } from '../../composer/outgoing.ts';
import type { OpenChat } from '../surface/open-chat.ts';

/** Lets other views put text and files into the open chat's draft. */
export function useDraftEvents({ id, type, team }: OpenChat): void {
  const isActive = team?.isActive ?? true;
  const isForMe = (target: Parameters<typeof isForConversation>[0]) =>
    target ? isForConversation(target, id) : isActive;
  useEffect(() => {
    if (!isActive) return;
    // Adds the text on a new line, unlike `sendbox.fill` below, which joins it directly: "a" and
    // "b" give "ab" there.
    setSendBoxHandler((text) =>
      updateSendBoxDraft(id, ({ content }) => ({ content: content ? `${content}\n${text}` : text })),
    );
    // React runs the cleanups of a commit before its new effects, so a pane losing activity does
    // not wipe its successor's handler.
    return () => setSendBoxHandler(null);
  }, [id, isActive]);
  useEffect(() => followOutgoing(id), [id]);
  useEventBusListener(
    'sendbox.fill',
    (text) => isActive && updateSendBoxDraft(id, ({ content }) => ({ content: content + text })),
  );
  useEventBusListener(`${type}.selected.file`, (atPath, target) => {
    if (isForMe(target)) updateSendBoxDraft(id, () => ({ atPath }));
  });
  useEventBusListener(`${type}.selected.file.append`, (items, target) => {
    if (!isForMe(target)) return;
    updateSendBoxDraft(id, ({ atPath }) => ({ atPath: mergeSelectedFiles(atPath, items) }));
  });
}
