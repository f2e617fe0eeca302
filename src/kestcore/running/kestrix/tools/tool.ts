import type { ImageContent, PlanEntry, ToolCallContent, ToolKind } from '@agentclientprotocol/sdk/unstable';
import { z } from 'zod';
import type { Background } from './background.ts';
import type { SeenFiles } from './seen-files.ts';

export interface ToolContext {
  workspace: string;
  /** Real paths. A write makes none of them anew. */
  projectFolders?: readonly string[];
  seenFiles: SeenFiles;
  /** Aborted when the turn is stopped. */
  signal: AbortSignal;
  /** What is deferred here runs when the turn is over. */
  turnEnd: AsyncDisposableStack;
  background: Background;
  showPlan(entries: PlanEntry[]): Promise<void>;
}

/** What an operation would touch; the permission rules decide from it. Paths are real ones. */
export type Reach =
  | { type: 'read' | 'edit'; path: string; isInWorkspace: boolean; isHomeSetting?: boolean; onlyNames?: boolean }
  | { type: 'command'; command: string; workspace: string }
  | { type: 'mcp'; server: string; tool: string };

/** A call whose input was understood. Nothing has been changed yet. */
export interface Operation {
  title: string;
  reach?: Reach;
  /** Shown with the permission request and, afterwards, in place of the result. */
  preview?: ToolCallContent;
  /** Resolves to the text for the model, and throws what the model should know of a failure. */
  run(): Promise<string | { text: string; pictures: ImageContent[] }>;
}

export interface Tool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** Without a kind the call gets no card of its own. */
  kind?: ToolKind;
  mcp?: { server: string; tool: string };
  prepare(input: unknown, context: ToolContext): Promise<Operation>;
}

const MAX_RESULT_LENGTH = 40_000;

export function defineTool<Input>(
  { input: schema, ...tool }: Pick<Tool, 'name' | 'description' | 'kind'> & { input: z.ZodType<Input> },
  prepare: (input: Input, context: ToolContext) => Operation | Promise<Operation>,
): Tool {
  return {
    ...tool,
    inputSchema: z.toJSONSchema(schema, { target: 'draft-7', io: 'input' }),
    async prepare(input, context) {
      const parsed = schema.safeParse(input);
      if (!parsed.success) throw new Error(`Invalid input for ${tool.name}:\n${z.prettifyError(parsed.error)}`);
      return prepare(parsed.data, context);
    },
  };
}

/** Gathers output of any length in bounded memory, keeping its beginning and its end. */
export function createExcerpt() {
  const half = MAX_RESULT_LENGTH / 2;
  let head = '';
  let tail = '';
  let length = 0;
  return {
    add(text: string): void {
      const room = half - head.length;
      head += text.slice(0, room);
      tail = (tail + text.slice(room)).slice(-half);
      length += text.length;
    },
    read(): string {
      const omitted = length - head.length - tail.length;
      return (omitted > 0 ? `${head}\n[${omitted} characters left out]\n${tail}` : head + tail).toWellFormed();
    },
  };
}
