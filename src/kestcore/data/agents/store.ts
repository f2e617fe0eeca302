import type { CustomAgentDraft } from '../../../common/records/agent.ts';
import type { AgentReport } from '../../base/acp/service.ts';
import type { Database } from '../../base/database/database.ts';
import type { SealedValues } from '../../base/secrets/service.ts';

/** All that is kept about one agent. */
export interface AgentState {
  id: string;
  isEnabled: boolean;
  /** Only of the user's own agents. */
  custom?: Omit<CustomAgentDraft, 'env'> & { env: SealedValues };
  commandOverride?: string;
  envOverride?: SealedValues;
  report: AgentReport;
  /** How the last start went; absent while the present command has never been started. */
  outcome?: { status: 'online' } | { status: 'offline'; code: string; message: string };
}

export function createAgentStore({ sql }: Database) {
  return {
    list: (): AgentState[] =>
      sql<{ record: string }>('SELECT record FROM agents ORDER BY seq')
        .all()
        .map((row) => JSON.parse(row.record)),

    save(state: AgentState): void {
      sql('INSERT INTO agents (id, record) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET record = excluded.record').run(
        state.id,
        JSON.stringify(state),
      );
    },

    remove(id: string): void {
      sql('DELETE FROM agents WHERE id = ?').run(id);
    },
  };
}
