/*
 * Registers the scripted agent through the backend's API, then looks up the assistant that the
 * backend lists for it. Only the `call` function of a client is needed.
 */
import { join } from 'node:path';
import type { ManagedAgent } from '../../src/common/records/agent.ts';
import type { Assistant } from '../../src/common/records/assistant.ts';
import type { BackendClient } from './backend-client.ts';

/**
 * Runs on the same Node executable as this process. The script's path is absolute, so the working
 * directory does not matter.
 */
export const SCRIPTED_AGENT = { command: process.execPath, args: [join(import.meta.dirname, 'scripted-agent.ts')] };

type Caller = Pick<BackendClient, 'call'>;

/** Adds the scripted agent as one of the user's own, and gives the assistant that stands for it. */
export async function registerScriptedAgent({ call }: Caller, flags: string[] = [], name = 'Scripted') {
  // Flags come after the script's path, so they reach the script and not Node.
  const draft = { name, command: SCRIPTED_AGENT.command, args: [...SCRIPTED_AGENT.args, ...flags] };
  const agent = await call<ManagedAgent>('POST', '/api/agents/custom', draft);
  return { agent, assistant: await findAssistantOf({ call }, agent.id) };
}

export async function findAssistantOf({ call }: Caller, agentId: string): Promise<Assistant> {
  const assistants = await call<Assistant[]>('GET', '/api/assistants');
  const assistant = assistants.find(({ source, agent_id }) => source === 'generated' && agent_id === agentId);
  if (!assistant) throw new Error(`The agent ${agentId} has no assistant`);
  return assistant;
}
