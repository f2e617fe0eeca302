/*
 * Groups, filters, searches and reorders assistants, and builds the list of agents they can run
 * on. The functions keep no state and leave the lists they are given unchanged.
 */
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { Assistant } from '../../../common/records/assistant.ts';

export interface RunnableAgentOption {
  id: string;
  name: string;
  runtimeKey: string;
  isExtension?: boolean;
  icon?: string;
  customAgentId?: string;
}

const RUNNABLE_TYPES = ['acp', 'kestrix', 'antigravity'];

export function assistantSourceGroup(source: string): 'builtin' | 'cli' | 'custom' {
  if (source === 'builtin') return 'builtin';
  return source === 'generated' ? 'cli' : 'custom';
}

export function filterAssistantsByState<Item extends { enabled?: boolean }>(items: readonly Item[], filter: string) {
  if (filter !== 'enabled' && filter !== 'disabled') return [...items];
  // A missing `enabled` counts as enabled.
  return items.filter(({ enabled }) => (enabled !== false) === (filter === 'enabled'));
}

export function groupAssistants<Item extends Pick<Assistant, 'source' | 'sort_order'>>(assistants: readonly Item[]) {
  // `filter` makes a new array, so the sort does not reorder the caller's list. A builtin
  // assistant lands in neither group.
  const from = (wanted: Item['source']) =>
    assistants.filter(({ source }) => source === wanted).sort((a, b) => a.sort_order - b.sort_order);
  return { cliAssistants: from('generated'), createdAssistants: from('user') };
}

export function searchAssistants(options: readonly RunnableAgentOption[], query: string): RunnableAgentOption[] {
  // A blank query matches every option.
  const wanted = query.trim().toLowerCase();
  return options.filter(({ name, id, runtimeKey }) =>
    [name, id, runtimeKey].some((text) => text.toLowerCase().includes(wanted)),
  );
}

/** Puts one assistant where another stood. The same list when nothing moves. */
export function moveAssistant<Item extends { id: string }>(list: Item[], movedId: string, targetId: string): Item[] {
  const moved = list.find(({ id }) => id === movedId);
  const to = list.findIndex(({ id }) => id === targetId);
  if (!moved || to < 0 || movedId === targetId) return list;
  // The target's index is taken before the removal. In a, b, c, moving a to c gives b, c, a, and
  // moving c to a gives c, a, b.
  return list.toSpliced(list.indexOf(moved), 1).toSpliced(to, 0, moved);
}

/** The agents on which an assistant can run. The selected one stays on offer when it no longer can. */
export function buildRunnableAgentOptions(agents: readonly ManagedAgent[], locale: string, selectedId?: string) {
  const options = new Map<string, RunnableAgentOption>();
  for (const agent of agents) {
    const id = agent.id.trim();
    // A missing `enabled` passes, and so does an agent that is still unchecked.
    const isRunnable = agent.enabled !== false && (agent.status === 'online' || agent.status === 'unchecked');
    // The first agent with an id wins. An unsuitable type is left out even when it is the selected
    // one, since the exception below covers only agents that are disabled or not available.
    if (!id || options.has(id) || !RUNNABLE_TYPES.includes(agent.agent_type)) continue;
    if (!isRunnable && id !== selectedId) continue;
    options.set(id, {
      id,
      name: agent.name_i18n?.[locale] || agent.name,
      runtimeKey: agent.backend?.trim() || agent.agent_type,
      isExtension: agent.isExtension,
      icon: agent.avatar || agent.icon,
      customAgentId: agent.custom_agent_id,
    });
  }
  return [...options.values()];
}
