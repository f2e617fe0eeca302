import type {
  PermissionOption,
  RequestPermissionResponse,
  SessionUpdate,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable';
import type { PromptMeta } from '../../../base/acp/kestrix-contract.ts';
import type { Background } from '../tools/background.ts';
import type { SeenFiles } from '../tools/seen-files.ts';
import type { Tool } from '../tools/tool.ts';
import type { Journal } from './journal.ts';

export interface Turn extends PromptMeta {
  journal: Journal;
  workspace: string;
  seenFiles: SeenFiles;
  background: Background;
  getTools(): readonly Tool[];
  signal: AbortSignal;
  tell(update: SessionUpdate): Promise<void>;
  requestPermission(toolCall: ToolCallUpdate, options: PermissionOption[]): Promise<RequestPermissionResponse>;
}
