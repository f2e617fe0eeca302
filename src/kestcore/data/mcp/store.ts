import { type McpServer, toMcpNameKey } from '../../../common/records/mcp.ts';
import type { Database } from '../../base/database/database.ts';
import type { SealedValues } from '../../base/secrets/service.ts';

/** The secrets are in `sealed` alone; `transport` and `original_json` hold their masks. */
export interface StoredServer extends McpServer {
  sealed: SealedValues;
}

export function createMcpStore({ sql, transaction }: Database) {
  function select(clause: string, ...values: string[]): StoredServer[] {
    const rows = sql<{ record: string }>(`SELECT record FROM mcp_servers ${clause}`).all(...values);
    return rows.map(({ record }) => JSON.parse(record));
  }

  return {
    list: () => select('ORDER BY rowid'),
    find: (id: string) => select('WHERE id = ?', id)[0],
    findByName: (name: string) => select('').find((server) => toMcpNameKey(server.name) === toMcpNameKey(name)),
    save(server: StoredServer): void {
      sql(`INSERT INTO mcp_servers VALUES (?, ?, ?)
        ON CONFLICT (id) DO UPDATE SET name = excluded.name, record = excluded.record`).run(
        server.id,
        server.name,
        JSON.stringify(server),
      );
    },
    remove(id: string): void {
      sql('DELETE FROM mcp_servers WHERE id = ?').run(id);
    },
    transaction,
  };
}
