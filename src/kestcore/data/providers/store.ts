/*
 * Keeps each provider as a JSON record next to its sealed secrets, which it passes through
 * unopened. The caller masks the record and seals the secrets before `save`; reading returns the
 * same pair.
 */
import type { ModelProvider } from '../../../common/records/provider.ts';
import type { Database } from '../../base/database/database.ts';

export interface StoredProvider {
  /** With masks in place of its secrets. */
  record: ModelProvider;
  sealedSecrets: string;
}

interface Row {
  record: string;
  sealed_secrets: string;
}

export function createProviderStore({ sql }: Database) {
  return {
    list: () => sql<Row>('SELECT record, sealed_secrets FROM providers ORDER BY seq').all().map(fromRow),

    find(id: string): StoredProvider | undefined {
      const row = sql<Row>('SELECT record, sealed_secrets FROM providers WHERE id = ?').get(id);
      return row && fromRow(row);
    },

    save({ record, sealedSecrets }: StoredProvider): void {
      // An update sets just these two columns, so a provider keeps its `seq` and with it its place
      // in the list.
      sql(`
        INSERT INTO providers (id, record, sealed_secrets) VALUES (?, ?, ?)
        ON CONFLICT (id) DO UPDATE SET record = excluded.record, sealed_secrets = excluded.sealed_secrets
      `).run(record.id, JSON.stringify(record), sealedSecrets);
    },

    remove(id: string): void {
      sql('DELETE FROM providers WHERE id = ?').run(id);
    },
  };
}

function fromRow(row: Row): StoredProvider {
  return { record: JSON.parse(row.record), sealedSecrets: row.sealed_secrets };
}
