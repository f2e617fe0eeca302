import type { TFunction } from 'i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { absoluteToRelativePath } from '../../../common/api/workspace.ts';
import { showDirectionSigns } from '../../../common/direction-signs.ts';
import {
  describeToolPermission,
  isFormRequest,
  isMediaQuote,
  tellScope,
  toToolPermissionAnswer,
  wordTitle,
} from '../../../common/permission-request.ts';
import { type BubbleChoice, type BubbleContent, PET_SIZES } from '../../../common/pet.ts';
import type { OpenRequest } from './activity.ts';

/** What the bubble shows, with what each choice does. */
export interface Offer extends Omit<BubbleContent, 'serial' | 'direction' | 'choices'> {
  choices: (BubbleChoice & { run(): unknown })[];
}

export interface MenuActions {
  pat(): void;
  setSize(px: number): Promise<void>;
  setDnd(isOn: boolean): Promise<void>;
  resetPosition(): Promise<void>;
  hide(): Promise<void>;
}

export function offerMenu({ size, dnd }: { size: number; dnd: boolean }, actions: MenuActions, t: TFunction): Offer {
  const sizes = PET_SIZES.map(({ px, label }, index) => ({
    label: t(label, { px }),
    isChecked: px === size,
    heading: index === 0 ? t('pet.size') : undefined,
    run: () => actions.setSize(px),
  }));
  return {
    kind: 'menu',
    choices: [
      { label: t('pet.pat'), run: actions.pat },
      ...sizes,
      { label: t('pet.dnd'), isChecked: dnd, beginsGroup: true, run: () => actions.setDnd(!dnd) },
      { label: t('pet.resetPosition'), beginsGroup: true, run: actions.resetPosition },
      { label: t('pet.hide'), run: actions.hide },
    ],
  };
}

/** A question, a form, a price, a plan or what our own tools ask needs more than the bubble can show, and so only leads to its conversation. */
export function offerRequest(
  { conversationId, conversation, confirmation }: OpenRequest,
  openChat: (id: string) => void,
  t: TFunction,
): Offer {
  const { title, reason, directory, options } = describeToolPermission(confirmation, t);
  const request = { kind: 'request', asker: conversation?.name } as const;
  const open = { label: t('pet.openConversation'), beginsGroup: true, run: () => openChat(conversationId) };
  const isLong = reason?.trim().includes('\n');
  if (
    confirmation.questions ||
    isLong ||
    isFormRequest(confirmation.raw_input) ||
    isMediaQuote(confirmation) ||
    confirmation.action === 'switch_mode' ||
    confirmation.own_tool
  ) {
    return { ...request, title: confirmation.questions?.[0]?.question ?? title, choices: [open] };
  }
  const call = { conversation_id: conversationId, call_id: confirmation.call_id, msg_id: confirmation.id };
  const answers = options.map(({ value, label }) => ({
    label,
    needsWholeText: true,
    run: () =>
      ipcBridge.conversation.confirmation.confirm.invoke({ ...call, ...toToolPermissionAnswer(confirmation, value) }),
  }));
  const wordedTitle = wordTitle(title, confirmation.command, t);
  const scope = tellScope(confirmation, {
    directory,
    notes: {
      untoldChange: t('messages.permissionSummary.untoldChange'),
      deletion: t('messages.permissionSummary.deletion'),
      changedSince: t('messages.permissionSummary.changedSince'),
    },
    nameFile: (path) => absoluteToRelativePath(path, conversation?.extra.workspace ?? ''),
  });
  return {
    ...request,
    title: showDirectionSigns(wordedTitle),
    detail: scope === wordedTitle ? undefined : showDirectionSigns(scope),
    choices: [...answers, open],
  };
}
