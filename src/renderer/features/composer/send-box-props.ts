import type { ReactNode, SetStateAction } from 'react';
import type { SelectedSession } from '../../state/conversations/selected-session.ts';
import type { SelectedFileItem } from '../../state/files/selected-file.ts';
import type { DroppedFileInfo } from '../../state/uploads/upload-file.ts';
import type { SlashCommandItem } from './slash-commands.ts';

export interface SendBoxProps {
  conversationId: string;
  /** The skills that the conversation has loaded; each is offered as a slash command. */
  loadedSkills?: readonly string[];

  value: string;
  /** Must also work after the composer is gone, as `setContent` of `useSendBoxDraft` does: a send may outlast it. */
  onChange(next: SetStateAction<string>): void;
  /**
   * Takes the text out of the draft, and puts it back when it answers false or fails. The composer shows the failure.
   * `compose` folds the quote and the selected skills in, which may have to be read first.
   */
  onSend(typed: string, compose: () => Promise<string>): Promise<boolean>;
  /** False when the queue refused it. */
  onAddToDraft?(draft: { input: string; skillNames: string[] }): Promise<boolean>;
  onStop(): Promise<void>;
  /** As `onSend`, but the message ends the running turn. */
  onInterruptSend?(typed: string, compose: () => Promise<string>): Promise<boolean>;

  /** Of several composers on a page, only the active one takes the focus. */
  active?: boolean;
  onFocused?(): void;

  /** The agent works. */
  loading?: boolean;
  disabled?: boolean;
  /** Only the button, which stops the agent instead: Enter still reaches `onSend`, which decides. */
  sendDisabled?: boolean;
  /** Why the button stops, while there is a text to send. */
  sendDisabledTooltip?: string;
  allowSendWhileLoading?: boolean;
  hasPendingAttachments?: boolean;
  /** Gets the files that were dropped or pasted, once they are uploaded. */
  onFilesAdded(files: DroppedFileInfo[]): void;
  /** Offers side questions; see `supportsSideQuestion`. */
  enableBtw?: boolean;

  /** Kept in step with the `@` and `@@` mentions of the text. The setters must keep their identity. */
  selectedWorkspaceItems: SelectedFileItem[];
  onSelectedWorkspaceItemsChange(next: SetStateAction<SelectedFileItem[]>): void;
  selectedSessions: SelectedSession[];
  onSelectedSessionsChange(sessions: SelectedSession[]): void;
  /** Offers `@@`, except in a team. */
  crossSessionEnabled: boolean;
  isTeamConversation?: boolean;

  /** The agent's own commands. */
  slash_commands?: readonly SlashCommandItem[];
  /** Adds the command "open"; see `createSendBoxAttachments`. */
  onSlashBuiltinCommand?(name: string): void;

  placeholder?: string;
  /** Above the text, for `DraftAttachments`. */
  prefix?: ReactNode;
  tools?: ReactNode;
  permissionTools?: ReactNode;
  rightTools?: ReactNode;
  sendButtonPrefix?: ReactNode;
  /** On a phone a More button that calls this takes the place of the tools, and a short text stands in one row. */
  onMobilePlusClick?(): void;
  className?: string;
  'data-testid'?: string;
}
