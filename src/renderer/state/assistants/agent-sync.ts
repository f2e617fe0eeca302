import { useEffect } from 'react';
import { mutate } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { MANAGED_AGENTS_KEY } from '../agents/agent-runtime-catalog.ts';
import { PROVIDERS_KEY } from '../models/model-providers.ts';
import { ASSISTANTS_KEY, refreshAssistants } from './assistant-list.ts';

/** Each agent has an assistant, which carries its name and status. */
export async function refreshAgents(): Promise<void> {
  await Promise.all([MANAGED_AGENTS_KEY, ASSISTANTS_KEY].map((key) => mutate(key)));
}

/** For the layout: an agent, assistant or provider that is found or changed anywhere shows without a reload. */
export function useAgentSync(): void {
  useEffect(() => ipcBridge.acpConversation.agentsChanged.on(() => void refreshAgents()), []);
  useEffect(() => ipcBridge.assistants.changed.on(() => void refreshAssistants()), []);
  useEffect(() => ipcBridge.mode.providersChanged.on(() => void mutate(PROVIDERS_KEY)), []);
}
