import { planTool } from './plan.ts';
import { listDirectoryTool, readFileTool } from './reading.ts';
import { searchTool } from './search.ts';
import { shellTool } from './shell.ts';
import type { Tool } from './tool.ts';
import { editTool, writeFileTool } from './writing.ts';

export const BUILTIN_TOOLS: readonly Tool[] = [
  readFileTool,
  listDirectoryTool,
  searchTool,
  writeFileTool,
  editTool,
  shellTool,
  planTool,
];
