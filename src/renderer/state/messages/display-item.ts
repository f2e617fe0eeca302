import type { Artifact } from '../../../common/records/artifact.ts';
import type { MediaJob, MediaResult } from '../../../common/records/media.ts';
import type { ChatMessage } from '../../../common/records/message.ts';

/** The tool calls and thinking of a turn, with the texts and tips that stood between them. */
export interface ToolSummaryItem {
  type: 'tool_summary';
  id: string;
  messages: ChatMessage[];
  sourceMessageIds: string[];
  created_at: number;
}

export interface WriteFileDiff {
  file_name: string;
  file_diff: string;
}

/** Consecutive tool groups that did nothing but write files. */
export interface FileSummaryItem {
  type: 'file_summary';
  id: string;
  /** In the order written; one file can be among them several times. */
  diffs: WriteFileDiff[];
  sourceMessageIds: string[];
  created_at: number;
}

export interface ArtifactItem {
  type: 'artifact';
  id: string;
  artifact: Artifact;
  created_at: number;
  /** The row after which a deliverable stands. */
  anchorMessageId?: string;
  /** The version of a deliverable to show first. */
  versionId?: string;
  /** The turn of the deliverable ended in an error. */
  interrupted?: boolean;
}

/** An agent's image job. */
export interface MediaItem {
  type: 'media_generation';
  id: string;
  created_at: number;
  anchorMessageId?: string;
  job: MediaJob;
  /** The job's results that are not shown elsewhere. */
  results: MediaResult[];
  /** The name of its profile. */
  modelName?: string;
  /** The job's state could not be refreshed. */
  loadError?: boolean;
}

/** The pictures of one turn. */
export interface ImageGroupItem {
  type: 'image_output_group';
  id: string;
  created_at: number;
  anchorMessageId?: string;
  entries: (ArtifactItem | MediaItem)[];
}

/** What a turn has made; it stands after that turn. */
export type OutputEntry = ArtifactItem | MediaItem | ImageGroupItem;

/** What the list draws as one entry. */
export type DisplayItem = ChatMessage | ToolSummaryItem | FileSummaryItem | OutputEntry;

/** What an item cannot tell from itself about its place in the conversation. */
export interface DisplayFlags {
  /** False for a reply that is not the last text of a finished turn. */
  showCopyRow: boolean;
  /** The conversation's last message, while no turn runs. */
  isLastMessage: boolean;
  /** The reply that is still growing. */
  isStreaming: boolean;
  hasForkAnchor: boolean;
  /** On a turn's copy row: all texts of that turn. */
  turnTexts?: string[];
  /** The running turn is at work in this tool summary. */
  running: boolean;
  /** An answer or a deliverable stands behind the running tool summary. */
  hasResult: boolean;
}

export function isMessageItem(item: DisplayItem): item is ChatMessage {
  return item.type !== 'tool_summary' && item.type !== 'file_summary' && !isOutputEntry(item);
}

export function isFromUser(item: DisplayItem): boolean {
  return isMessageItem(item) && item.position === 'right';
}

export function isOutputEntry(item: DisplayItem): item is OutputEntry {
  return item.type === 'artifact' || item.type === 'media_generation' || item.type === 'image_output_group';
}

export function displayItemSourceIds(item: DisplayItem): string[] {
  return 'sourceMessageIds' in item ? item.sourceMessageIds : [item.id];
}

/** A summary answers to the id of its first row. */
export function displayItemKey(item: DisplayItem): string {
  return displayItemSourceIds(item)[0] ?? item.id;
}

export function displayItemContains(item: DisplayItem, rowId: string | undefined): boolean {
  return rowId !== undefined && displayItemSourceIds(item).includes(rowId);
}
