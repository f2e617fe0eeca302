/*
 * Keeps each conversation's artifacts as JSON records and the bytes of their versions in a second
 * table, so listing the records loads no contents.
 */
import type { Artifact } from '../../../common/records/artifact.ts';
import type { Database } from '../../base/database/database.ts';

export function createArtifactStore({ sql }: Database) {
  return {
    list: (conversationId: string): Artifact[] =>
      sql<{ record: string }>('SELECT record FROM artifacts WHERE conversation_id = ? ORDER BY created_at, id')
        .all(conversationId)
        .map(({ record }) => JSON.parse(record)),

    save(artifact: Artifact): void {
      const { conversation_id, id, created_at } = artifact;
      // `list` reads back the JSON alone; the columns before it serve to find and order the rows,
      // so they must come from the same object.
      sql('REPLACE INTO artifacts VALUES (?, ?, ?, ?)').run(conversation_id, id, created_at, JSON.stringify(artifact));
    },

    readContent: (conversationId: string, versionId: string) =>
      sql<{ bytes: Uint8Array }>(
        'SELECT bytes FROM artifact_contents WHERE conversation_id = ? AND version_id = ?',
      ).get(conversationId, versionId)?.bytes,

    // Unlike `save`, this is a plain INSERT, so it does not overwrite a row that exists.
    addContent(conversationId: string, versionId: string, bytes: Uint8Array): void {
      sql('INSERT INTO artifact_contents VALUES (?, ?, ?)').run(conversationId, versionId, bytes);
    },
  };
}
