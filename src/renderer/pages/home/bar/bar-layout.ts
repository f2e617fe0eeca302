import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { buildManagedAgentSearchText } from '../../../state/agents/agent-runtime-catalog.ts';

const ROWS_WITHOUT_SEARCH = 5;
const WIDTHS_FOR_ANOTHER_PILL_PX = [460, 600, 720];

export function pillLimitForWidth(widthPx: number): number {
  return 1 + WIDTHS_FOR_ANOTHER_PILL_PX.filter((neededPx) => widthPx >= neededPx).length;
}

/** The selected assistant is always among the shown ones, in the last place if need be. */
export function splitAssistants<Item extends { id: string }>(ordered: Item[], count: number, selectedId?: string) {
  const selected = ordered.slice(count).find(({ id }) => id === selectedId);
  const shown = selected ? [...ordered.slice(0, count - 1), selected] : ordered.slice(0, count);
  return { shown, hidden: ordered.filter((assistant) => !shown.includes(assistant)) };
}

export function needsSearch(hiddenCount: number, columns: number): boolean {
  return Math.ceil(hiddenCount / columns) > ROWS_WITHOUT_SEARCH;
}

export function matchesAssistantSearch(
  { name, name_i18n, description, description_i18n }: Pick<Assistant, 'name'> & Partial<Assistant>,
  agent: Partial<ManagedAgent> | undefined,
  locale: string,
  query: string,
): boolean {
  const agentText = agent && buildManagedAgentSearchText(agent, locale);
  const texts = [name, name_i18n?.[locale], description, description_i18n?.[locale], agentText];
  return texts.filter(Boolean).join(' ').toLowerCase().includes(query.trim().toLowerCase());
}
