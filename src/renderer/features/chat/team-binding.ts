import type { SendMessageRequest } from '../../../common/records/conversation.ts';

export type TeamMessage = Pick<SendMessageRequest, 'input' | 'files' | 'msg_id'>;

/** Makes a chat that of a team's member: the team takes its messages, and says whether it works. */
export interface TeamRuntimeBinding {
  send(message: TeamMessage): Promise<void>;
  loading: boolean;
  canSendMessage: boolean;
  statusText?: string;
  onStop(): Promise<void>;
  onRetryStart?(): Promise<unknown>;
  /** Present while messages wait for the person's word since a stop. */
  held?: { release(): Promise<unknown>; drop(): Promise<unknown> };
  /** Tells the person of its failure, and rejects. */
  onInterruptSend?(message: TeamMessage): Promise<void>;
  /** Of the chats on the page, this one takes the focus and what other views put into "the" composer. */
  isActive: boolean;
  onFocus(): void;
}
